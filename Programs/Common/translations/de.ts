<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="de" sourcelanguage="en">
<context>
    <name>Process</name>
    <message>
        <source>Vellum Client can't open its window: this user has no screen here.</source>
        <translation>Vellum Client kann sein Fenster nicht öffnen: Dieser Benutzer hat hier keinen Bildschirm.</translation>
    </message>
</context>
<context>
    <name>SecretField</name>
    <message>
        <source>Please type digits only.</source>
        <translation>Bitte tippen Sie nur Ziffern.</translation>
    </message>
    <message>
        <source>Please type each character.</source>
        <translation>Bitte tippen Sie jedes Zeichen.</translation>
    </message>
    <message>
        <source>The PIN has at most %1 digits.</source>
        <translation>Die PIN hat höchstens %1 Ziffern.</translation>
    </message>
    <message>
        <source>This is too long.</source>
        <translation>Das ist zu lang.</translation>
    </message>
    <message>
        <source>Nothing can be pasted here.</source>
        <translation>Hier kann nichts eingefügt werden.</translation>
    </message>
</context>
</TS>
