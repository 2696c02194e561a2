<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="de" sourcelanguage="en">
<context>
    <name>FingerWindow</name>
    <message>
        <source>Fingerprint Capture</source>
        <translation>Fingerabdruck</translation>
    </message>
    <message>
        <source>User authentication</source>
        <translation>Benutzerauthentisierung</translation>
    </message>
    <message>
        <source>Fingerprint sensor:</source>
        <translation>Fingerabdrucksensor:</translation>
    </message>
    <message>
        <source>Enter PIN:</source>
        <translation>PIN eingeben:</translation>
    </message>
    <message>
        <source>No PIN has been entered yet.</source>
        <translation>Es wurde noch keine PIN eingegeben.</translation>
    </message>
    <message>
        <source>The PIN has been entered.</source>
        <translation>Die PIN wurde eingegeben.</translation>
    </message>
    <message>
        <source>OK</source>
        <translation>OK</translation>
    </message>
    <message>
        <source>Cancel</source>
        <translation>Abbrechen</translation>
    </message>
</context>
<context>
    <name>Hands</name>
    <message>
        <source>%1 (blocked)</source>
        <translation>%1 (gesperrt)</translation>
    </message>
    <message>
        <source>%1 (not on the card)</source>
        <translation>%1 (nicht auf der Karte)</translation>
    </message>
    <message>
        <source>%1 Not on the card</source>
        <translation>%1 Nicht auf der Karte</translation>
    </message>
    <message>
        <source>%1 Blocked</source>
        <translation>%1 Gesperrt</translation>
    </message>
</context>
<context>
    <name>Texts</name>
    <message>
        <source>You need to authenticate by your fingerprint, but there is no sensor attached</source>
        <translation>Sie müssen sich mit Ihrem Fingerabdruck authentisieren, aber es ist kein Sensor angeschlossen</translation>
    </message>
    <message>
        <source>PIN is not initialized</source>
        <translation>Die PIN ist nicht initialisiert</translation>
    </message>
    <message>
        <source>Your PIN code is blocked</source>
        <translation>Ihre PIN ist gesperrt</translation>
    </message>
    <message>
        <source>The fingerprint is blocked</source>
        <translation>Der Fingerabdruck ist gesperrt</translation>
    </message>
    <message>
        <source>Enter the PIN on the PIN pad</source>
        <translation>Geben Sie die PIN am PIN-Pad ein</translation>
    </message>
    <message>
        <source>Place your finger on the sensor:</source>
        <translation>Legen Sie den Finger auf den Sensor:</translation>
    </message>
    <message>
        <source>Swipe your finger over the sensor:</source>
        <translation>Ziehen Sie den Finger über den Sensor:</translation>
    </message>
    <message>
        <source>Left little finger</source>
        <translation>Linker kleiner Finger</translation>
    </message>
    <message>
        <source>Left ring finger</source>
        <translation>Linker Ringfinger</translation>
    </message>
    <message>
        <source>Left middle finger</source>
        <translation>Linker Mittelfinger</translation>
    </message>
    <message>
        <source>Left index finger</source>
        <translation>Linker Zeigefinger</translation>
    </message>
    <message>
        <source>Left thumb</source>
        <translation>Linker Daumen</translation>
    </message>
    <message>
        <source>Right thumb</source>
        <translation>Rechter Daumen</translation>
    </message>
    <message>
        <source>Right index finger</source>
        <translation>Rechter Zeigefinger</translation>
    </message>
    <message>
        <source>Right middle finger</source>
        <translation>Rechter Mittelfinger</translation>
    </message>
    <message>
        <source>Right ring finger</source>
        <translation>Rechter Ringfinger</translation>
    </message>
    <message>
        <source>Right little finger</source>
        <translation>Rechter kleiner Finger</translation>
    </message>
    <message>
        <source>OR</source>
        <translation>ODER</translation>
    </message>
    <message>
        <source>AND</source>
        <translation>UND</translation>
    </message>
</context>
<context>
    <name>WarningBox</name>
    <message>
        <source>Vellum Client - Message</source>
        <translation>Vellum Client - Meldung</translation>
    </message>
    <message>
        <source>OK</source>
        <translation>OK</translation>
    </message>
</context>
</TS>
