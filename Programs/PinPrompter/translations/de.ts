<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="de" sourcelanguage="en">
<context>
    <name>EntryWindow</name>
    <message>
        <source>Nothing has been entered yet.</source>
        <translation>Es wurde noch nichts eingegeben.</translation>
    </message>
    <message>
        <source>Line %1 is missing.</source>
        <translation>Zeile %1 fehlt.</translation>
    </message>
    <message>
        <source>This line is too long.</source>
        <translation>Diese Zeile ist zu lang.</translation>
    </message>
    <message>
        <source>Line %1:</source>
        <translation>Zeile %1:</translation>
    </message>
</context>
<context>
    <name>Keyboard</name>
    <message>
        <source>Shift</source>
        <translation>Umschalt</translation>
    </message>
    <message>
        <source>Capital letters</source>
        <translation>Großbuchstaben</translation>
    </message>
    <message>
        <source>Symbols</source>
        <translation>Sonderzeichen</translation>
    </message>
    <message>
        <source>Space</source>
        <translation>Leerzeichen</translation>
    </message>
    <message>
        <source>Delete</source>
        <translation>Löschen</translation>
    </message>
</context>
<context>
    <name>MessageBox</name>
    <message>
        <source>OK</source>
        <translation>OK</translation>
    </message>
    <message>
        <source>Retry</source>
        <translation>Wiederholen</translation>
    </message>
    <message>
        <source>Cancel</source>
        <translation>Abbrechen</translation>
    </message>
</context>
<context>
    <name>PinPad</name>
    <message>
        <source>OK</source>
        <translation>OK</translation>
    </message>
    <message>
        <source>No digit has been entered yet.</source>
        <translation>Es wurde noch keine Ziffer eingegeben.</translation>
    </message>
    <message>
        <source>The PIN has at least %1 digits.</source>
        <translation>Die PIN hat mindestens %1 Ziffern.</translation>
    </message>
    <message>
        <source>Delete</source>
        <translation>Löschen</translation>
    </message>
    <message>
        <source>Time left: %1 s</source>
        <translation>Restzeit: %1 s</translation>
    </message>
</context>
<context>
    <name>QMessageBox</name>
    <message>
        <source>Please enter the default/current admin PIN in the Pinpad reader and follow the instructions</source>
        <translation>Bitte geben Sie die voreingestellte bzw. aktuelle Administrator-PIN am PIN-Pad-Leser ein und folgen Sie den Anweisungen</translation>
    </message>
    <message>
        <source>Please enter the default/current admin PIN via the keypad of the reader and follow the instructions</source>
        <translation>Bitte geben Sie die voreingestellte bzw. aktuelle Administrator-PIN über die Tastatur des Lesers ein und folgen Sie den Anweisungen</translation>
    </message>
    <message>
        <source>Cancel</source>
        <translation>Abbrechen</translation>
    </message>
    <message>
        <source>Please follow the steps below:</source>
        <translation>Bitte gehen Sie wie folgt vor:</translation>
    </message>
    <message>
        <source>Please enter the default/current signature PIN in the Pinpad reader and follow the instructions</source>
        <translation>Bitte geben Sie die voreingestellte bzw. aktuelle Signatur-PIN am PIN-Pad-Leser ein und folgen Sie den Anweisungen</translation>
    </message>
    <message>
        <source>Please enter the default/current signature PIN via the keypad of the reader and follow the instructions</source>
        <translation>Bitte geben Sie die voreingestellte bzw. aktuelle Signatur-PIN über die Tastatur des Lesers ein und folgen Sie den Anweisungen</translation>
    </message>
    <message>
        <source>The entered Card Access Number is wrong</source>
        <translation>Die eingegebene Kartenzugangsnummer (CAN) ist falsch</translation>
    </message>
    <message>
        <source>The entered Contactless Secure Data is wrong</source>
        <translation>Die eingegebenen Daten für den kontaktlosen Zugriff (CSD) sind falsch</translation>
    </message>
    <message>
        <source>Enter the Card Access Number written on your ID card:</source>
        <translation>Geben Sie die Kartenzugangsnummer (CAN) ein, die auf Ihrer Ausweiskarte steht:</translation>
    </message>
    <message>
        <source>Enter the Contactless Secure Data written on your ID card:</source>
        <translation>Geben Sie die Daten für den kontaktlosen Zugriff (CSD) ein, die auf Ihrer Ausweiskarte stehen:</translation>
    </message>
    <message>
        <source>Enter the Machine Readable Zone data written on your ID card:</source>
        <translation>Geben Sie die maschinenlesbare Zone (MRZ) ein, die auf Ihrer Ausweiskarte steht:</translation>
    </message>
    <message>
        <source>Enter the PIN code of your ID card:</source>
        <translation>Geben Sie die PIN Ihrer Ausweiskarte ein:</translation>
    </message>
    <message>
        <source>CAN has been verified. Only 1 incorrect presentation left. Enter the PIN code of your ID card:</source>
        <translation>Die CAN wurde geprüft. Sie haben nur noch 1 Versuch. Geben Sie die PIN Ihrer Ausweiskarte ein:</translation>
    </message>
    <message>
        <source>The entered Machine Readable Zone data is wrong</source>
        <translation>Die eingegebene maschinenlesbare Zone (MRZ) ist falsch</translation>
    </message>
    <message>
        <source>PIN code is suspended to perform PACE authentication. Remove and reinsert card to authenticate.</source>
        <translation>Die PIN ist für die PACE-Authentisierung ausgesetzt. Entnehmen Sie die Karte und stecken Sie sie erneut ein, um sich zu authentisieren.</translation>
    </message>
    <message>
        <source>The entered PIN code is wrong</source>
        <translation>Die eingegebene PIN ist falsch</translation>
    </message>
    <message>
        <source>Vellum Client CSD</source>
        <translation>Vellum Client CSD</translation>
    </message>
    <message>
        <source>Vellum Client PACE</source>
        <translation>Vellum Client PACE</translation>
    </message>
    <message>
        <source>Close</source>
        <translation>Schließen</translation>
    </message>
    <message>
        <source>Enter PIN</source>
        <translation>PIN eingeben</translation>
    </message>
    <message>
        <source>PC Pinpad Secure PIN Change</source>
        <translation>Sichere PIN-Änderung am PC-PIN-Pad</translation>
    </message>
    <message>
        <source>Secure PIN Change</source>
        <translation>Sichere PIN-Änderung</translation>
    </message>
    <message>
        <source>PC Pinpad Secure PIN Entry</source>
        <translation>Sichere PIN-Eingabe am PC-PIN-Pad</translation>
    </message>
    <message>
        <source>Secure PIN Entry</source>
        <translation>Sichere PIN-Eingabe</translation>
    </message>
    <message>
        <source>PC Pinpad Secure PIN Unblock</source>
        <translation>Sichere PIN-Entsperrung am PC-PIN-Pad</translation>
    </message>
    <message>
        <source>Secure PIN Unblock</source>
        <translation>Sichere PIN-Entsperrung</translation>
    </message>
    <message>
        <source>OK</source>
        <translation>OK</translation>
    </message>
    <message>
        <source>Please authenticate by entering %s</source>
        <translation>Bitte authentisieren Sie sich durch folgende Eingabe: %s</translation>
    </message>
    <message>
        <source>PIN code</source>
        <translation>PIN</translation>
    </message>
    <message>
        <source>Signature PIN code</source>
        <translation>Signatur-PIN</translation>
    </message>
    <message>
        <source>Please authenticate by entering %s on PIN-pad</source>
        <translation>Bitte authentisieren Sie sich durch folgende Eingabe am PIN-Pad: %s</translation>
    </message>
    <message>
        <source>Please authenticate by entering admin PIN on PINPAD.</source>
        <translation>Bitte authentisieren Sie sich durch Eingabe der Administrator-PIN am PIN-Pad.</translation>
    </message>
    <message>
        <source>Please authenticate by entering user PIN on PINPAD.</source>
        <translation>Bitte authentisieren Sie sich durch Eingabe der Benutzer-PIN am PIN-Pad.</translation>
    </message>
    <message>
        <source>Please enter the default/current user PIN in the Pinpad reader and follow the instructions</source>
        <translation>Bitte geben Sie die voreingestellte bzw. aktuelle Benutzer-PIN am PIN-Pad-Leser ein und folgen Sie den Anweisungen</translation>
    </message>
    <message>
        <source>Please enter the default/current user PIN via the keypad of the reader and follow the instructions</source>
        <translation>Bitte geben Sie die voreingestellte bzw. aktuelle Benutzer-PIN über die Tastatur des Lesers ein und folgen Sie den Anweisungen</translation>
    </message>
    <message>
        <source>1. Re enter the default current PIN</source>
        <translation>1. Voreingestellte, aktuelle PIN erneut eingeben</translation>
    </message>
    <message>
        <source>1. Re enter the default initial PIN</source>
        <translation>1. Voreingestellte Anfangs-PIN erneut eingeben</translation>
    </message>
    <message>
        <source>1. Enter admin PIN</source>
        <translation>1. Administrator-PIN eingeben</translation>
    </message>
    <message>
        <source>2. Enter new user PIN</source>
        <translation>2. Neue Benutzer-PIN eingeben</translation>
    </message>
    <message>
        <source>2. Enter new admin PIN</source>
        <translation>2. Neue Administrator-PIN eingeben</translation>
    </message>
    <message>
        <source>2. Enter new signature PIN</source>
        <translation>2. Neue Signatur-PIN eingeben</translation>
    </message>
    <message>
        <source>3. Confirm new signature PIN</source>
        <translation>3. Neue Signatur-PIN bestätigen</translation>
    </message>
    <message>
        <source>3. Confirm new user PIN</source>
        <translation>3. Neue Benutzer-PIN bestätigen</translation>
    </message>
    <message>
        <source>3. Confirm new admin PIN</source>
        <translation>3. Neue Administrator-PIN bestätigen</translation>
    </message>
    <message>
        <source>1. Enter new user PIN</source>
        <translation>1. Neue Benutzer-PIN eingeben</translation>
    </message>
    <message>
        <source>2. Confirm new user PIN</source>
        <translation>2. Neue Benutzer-PIN bestätigen</translation>
    </message>
    <message>
        <source>1. Enter new signature PIN</source>
        <translation>1. Neue Signatur-PIN eingeben</translation>
    </message>
    <message>
        <source>2. Confirm new signature PIN</source>
        <translation>2. Neue Signatur-PIN bestätigen</translation>
    </message>
    <message>
        <source>Do you want to try again?</source>
        <translation>Möchten Sie es erneut versuchen?</translation>
    </message>
    <message>
        <source>User authentication</source>
        <translation>Benutzerauthentisierung</translation>
    </message>
    <message>
        <source>Sign PIN authentication</source>
        <translation>Authentisierung mit der Signatur-PIN</translation>
    </message>
    <message>
        <source>PIN verification failed.</source>
        <translation>Die Prüfung der PIN ist fehlgeschlagen.</translation>
    </message>
    <message>
        <source>PIN will be blocked after %d incorrect presentation(s).</source>
        <translation>Die PIN wird nach %d Fehleingabe(n) gesperrt.</translation>
    </message>
    <message>
        <source>The new PIN contains invalid characters.</source>
        <translation>Die neue PIN enthält ungültige Zeichen.</translation>
    </message>
    <message>
        <source>The PIN length is out of bounds.</source>
        <translation>Die Länge der PIN liegt außerhalb der zulässigen Grenzen.</translation>
    </message>
    <message>
        <source>PIN is locked. You must unblock the PIN to use the card.</source>
        <translation>Die PIN ist gesperrt. Sie müssen die PIN entsperren, um die Karte verwenden zu können.</translation>
    </message>
    <message>
        <source>Your PIN code is blocked</source>
        <translation>Ihre PIN ist gesperrt</translation>
    </message>
    <message>
        <source>Your Admin PIN code is locked</source>
        <translation>Ihre Administrator-PIN ist gesperrt</translation>
    </message>
    <message>
        <source>Your PIN is not initialized. You must change the User PIN to use the card.</source>
        <translation>Ihre PIN ist nicht initialisiert. Sie müssen die Benutzer-PIN ändern, um die Karte verwenden zu können.</translation>
    </message>
    <message>
        <source>Vellum Client - Message</source>
        <translation>Vellum Client - Meldung</translation>
    </message>
    <message>
        <source>Logging feature is currently active. Vellum Client will record middleware activity if you proceed</source>
        <translation>Die Protokollierung ist derzeit eingeschaltet. Vellum Client zeichnet die Aktivitäten der Middleware auf, wenn Sie fortfahren</translation>
    </message>
    <message>
        <source>Vellum Client</source>
        <translation>Vellum Client</translation>
    </message>
    <message>
        <source>Vellum Client Transport PIN</source>
        <translation>Vellum Client Transport-PIN</translation>
    </message>
    <message>
        <source>Enter the Transport PIN of your ID card:</source>
        <translation>Geben Sie die Transport-PIN Ihrer Ausweiskarte ein:</translation>
    </message>
    <message>
        <source>The entered Transport PIN is wrong</source>
        <translation>Die eingegebene Transport-PIN ist falsch</translation>
    </message>
    <message>
        <source>Card contains one or more certificates that will expire in less than %d day(s).</source>
        <translation>Die Karte enthält ein oder mehrere Zertifikate, die in weniger als %d Tag(en) ablaufen.</translation>
    </message>
    <message>
        <source>The PIN is too weak so that it could be easy to guess.</source>
        <translation>Die PIN ist zu schwach und könnte leicht erraten werden.</translation>
    </message>
    <message>
        <source>BioPIN is locked. Please contact your administrator.</source>
        <translation>Die BioPIN ist gesperrt. Bitte wenden Sie sich an Ihren Administrator.</translation>
    </message>
    <message>
        <source>Fingerprint not captured properly, please remove your finger and try again</source>
        <translation>Der Fingerabdruck wurde nicht richtig erfasst. Bitte nehmen Sie den Finger vom Sensor und versuchen Sie es erneut</translation>
    </message>
    <message>
        <source>Fingerprint not captured, please try to clean your scanner and check the installation</source>
        <translation>Der Fingerabdruck wurde nicht erfasst. Bitte reinigen Sie den Sensor und prüfen Sie die Installation</translation>
    </message>
</context>
</TS>
