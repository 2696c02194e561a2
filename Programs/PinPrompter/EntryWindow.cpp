#include "EntryWindow.h"

#include "Common/SecretField.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "Keyboard.h"

#include <QFontDatabase>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QRegularExpressionValidator>

#include <algorithm>

namespace prompter {

namespace {

constexpr int kLines = 3;
constexpr int kUsualLine = 44; // characters, on a passport

// Setting the text anew forgets how it came about, and without a selection nothing is copied.
void KeepNoCopies(QLineEdit* field) {
    field->setContextMenuPolicy(Qt::NoContextMenu);
    QObject::connect(field, &QLineEdit::selectionChanged, field, &QLineEdit::deselect);
    QObject::connect(field, &QLineEdit::textEdited, field, [field](const QString& text) {
        const int position = field->cursorPosition();
        field->setText(text.toUpper());
        field->setCursorPosition(position);
    });
}

QLineEdit* NewLine() {
    auto* field = new QLineEdit;
    field->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    field->setInputMethodHints(Qt::ImhSensitiveData | Qt::ImhUppercaseOnly |
                               Qt::ImhNoPredictiveText);
    field->setValidator(new QRegularExpressionValidator(
        QRegularExpression(QStringLiteral("[A-Za-z0-9<]*")), field));
    field->setMinimumWidth(field->fontMetrics().horizontalAdvance('<') * (kUsualLine + 2));
    KeepNoCopies(field);
    return field;
}

// Why the module can't get what is entered there; empty when it can.
QString RefusalOf(const QLineEdit* field) {
    if (const auto* secret = dynamic_cast<const SecretField*>(field))
        return secret->Refusal();
    const bool fits = field->text().size() <= static_cast<int>(VC::kLongestSecret);
    return fits ? QString() : EntryWindow::tr("This line is too long.");
}

crypto::SecretVector SecretOf(const QLineEdit* field) {
    if (const auto* secret = dynamic_cast<const SecretField*>(field))
        return secret->Secret();
    const QString text = field->text();
    crypto::SecretVector bytes;
    bytes.reserve(static_cast<std::size_t>(text.size()));
    for (const QChar character : text)
        bytes.push_back(static_cast<unsigned char>(character.toLatin1()));
    return bytes;
}

} // namespace

EntryWindow::EntryWindow(Kind kind, const std::vector<QString>& texts, bool hasKeyboard)
    : Window(texts[0]) {
    Content()->addWidget(NewText(texts[1]));
    if (kind == MachineReadableZone)
        AddLines();
    else
        AddSecretField(texts[1]);
    AddComplaintLine();
    if (hasKeyboard)
        Content()->addWidget(new Keyboard(
            kind == Secret ? Keyboard::Printable : Keyboard::MachineReadable, m_fields[0]));
    AddButton(texts[2], Confirmed);
    AddButton(texts[3], Cancelled);
    for (QLineEdit* field : m_fields)
        connect(field, &QLineEdit::textChanged, this,
                [this, field] { Complain(RefusalOf(field)); });
    m_fields[0]->setFocus();
}

std::vector<crypto::SecretVector> EntryWindow::Secrets() const {
    std::vector<crypto::SecretVector> secrets;
    for (const QLineEdit* field : m_fields) {
        if (!field->text().isEmpty())
            secrets.push_back(SecretOf(field));
    }
    return secrets;
}

// Lines may be missing at the end only.
void EntryWindow::Confirm() {
    for (QLineEdit* field : m_fields) {
        if (const QString refusal = RefusalOf(field); !refusal.isEmpty())
            return Complain(refusal, field);
    }
    const auto isEmpty = [](const QLineEdit* field) { return field->text().isEmpty(); };
    const auto gap = std::find_if(m_fields.begin(), m_fields.end(), isEmpty);
    if (gap != m_fields.begin() && std::all_of(gap, m_fields.end(), isEmpty))
        return done(Confirmed);
    Complain(m_fields.size() == 1 ? tr("Nothing has been entered yet.")
                                  : tr("Line %1 is missing.").arg(gap - m_fields.begin() + 1),
             *gap);
}

void EntryWindow::AddSecretField(const QString& name) {
    auto* field = new SecretField(SecretField::AnyCharacters, VC::kLongestSecret);
    field->setAccessibleName(name);
    Content()->addWidget(field);
    m_fields.push_back(field);
}

void EntryWindow::AddLines() {
    auto* lines = new QFormLayout;
    Content()->addLayout(lines);
    for (int i = 1; i <= kLines; ++i) {
        m_fields.push_back(NewLine());
        lines->addRow(tr("Line %1:").arg(i), m_fields.back());
    }
}

} // namespace prompter
