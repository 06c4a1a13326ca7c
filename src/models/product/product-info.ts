import { provider } from '../../locales/provider.ts'

type Section = { title: string; body: string }

/** As in package.json; shown where the desktop program doesn't tell its own. */
export const INTERFACE_VERSION = '3.0.2'

export const PRODUCT_CONTACT = {
  name: provider.name,
  address: `${provider.address}, Deutschland`,
  email: provider.email,
}

const website = `https://${provider.domain}`

export const PRODUCT_LINKS = {
  website,
  support: `${website}/support`,
  privacy: `${website}/privacy`,
  terms: `${website}/terms`,
  imprint: `${website}/imprint`,
}

const { name, address, email } = PRODUCT_CONTACT

export const PRODUCT_LEGAL_STATUS =
  'Stand: 14. Oktober 2026 · Die aktuellen Hinweise zu Datenschutz, Nutzung, Impressum und Support stehen auf der offiziellen Radarez-Website.'

export const productPrivacySections: readonly Section[] = [
  {
    title: 'Verantwortlicher und Kontakt',
    body: `Verantwortlich für deine Daten ist ${name}, ${address}. Fragen zum Datenschutz und Anfragen zu deinen Rechten schickst du an ${email}.`,
  },
  {
    title: 'Deine Arbeit auf deinem Mac',
    body: 'Markenangaben, Entwürfe, Bilder, Videos, Einstellungen und der Verlauf deiner Aufträge liegen im lokalen Arbeitsbereich auf deinem Mac. Die gekoppelte Handy-Webapp greift auf diesen Mac zu. Einen zentralen Cloud-Speicher für Entwürfe gibt es nicht. Backups und Synchronisierungen, die du selbst eingerichtet hast, sind davon unabhängig.',
  },
  {
    title: 'API-Keys und verbundene Konten',
    body: 'Deine KI-Keys liegen im macOS-Schlüsselbund und gehen nur an den gewählten Anbieter, damit er deine Anfragen annimmt. In der Handy-Ansicht kannst du sie nicht verwalten. Anmeldungen bei sozialen Netzwerken liegen in getrennten lokalen Browser-Speichern, YouTube nutzt OAuth-Zugangsdaten. Wenn du nur die App löschst, bleiben diese Daten erhalten.',
  },
  {
    title: 'Wenn du KI-Funktionen verwendest',
    body: 'Für Texte, Bildanalysen, Bilder und Stimmen, die du anforderst, gehen die nötigen Eingaben, Markenangaben, Referenzbilder und Texte an den gewählten Anbieter. Vorgesehen sind je nach Funktion OpenAI, Anthropic, Google Gemini, DeepSeek, Qwen und ElevenLabs. Zusätzlich gelten deren Datenschutz- und API-Bedingungen, und Daten können außerhalb der EU verarbeitet werden. Wähle einen Anbieter, dessen Bedingungen zu deinen Inhalten passen, und lade nur Daten hoch, die du verwenden darfst.',
  },
  {
    title: 'Recherche und Veröffentlichung',
    body: 'Wenn du TikTok, Instagram oder YouTube öffnest, gelten die Datenschutz- und Cookie-Einstellungen dieser Plattformen. Beim Veröffentlichen gehen die gewählten Bilder, Videos, Texte und Kontoangaben an die Plattform. Der lokale Papierkorb löscht keine Beiträge, die schon veröffentlicht sind.',
  },
  {
    title: 'Website, Update-Prüfung und Support',
    body: `Wenn du nach Updates suchst, ruft Radarez die Angaben zur neuesten Version von ${provider.domain} ab. Dabei entstehen nur technische Verbindungsdaten wie deine IP-Adresse; Entwürfe und Keys werden nie übertragen. Dasselbe gilt, wenn du die Produktseiten öffnest. Sie kommen ohne Analyse- und Werbe-Tracker aus. Support bekommst du per E-Mail an ${email}. Schick dabei keine Keys oder Passwörter mit.`,
  },
  {
    title: 'Zwecke, Rechtsgrundlagen und Speicherdauer',
    body: 'Wir verarbeiten Daten, um den Vertrag mit dir zu erfüllen (Art. 6 Abs. 1 lit. b DSGVO), um Website und Support sicher zu betreiben (lit. f) und um gesetzliche Pflichten zu erfüllen (lit. c). Support-Nachrichten bewahren wir auf, bis dein Anliegen geklärt ist, danach nur so lange, wie es das Gesetz verlangt. Lokale App-Daten bleiben auf deinem Gerät, bis du sie entfernst; im Papierkorb und in Backups können sie länger liegen. Externe Anbieter speichern Daten nach ihren eigenen Regeln.',
  },
  {
    title: 'Deine Rechte',
    body: `Du hast das Recht auf Auskunft, Berichtigung, Löschung, Einschränkung der Verarbeitung und Datenübertragbarkeit, und du kannst der Verarbeitung widersprechen. Eine Einwilligung kannst du jederzeit für die Zukunft widerrufen. Schreib dafür an ${email}. Beschweren kannst du dich bei einer Datenschutz-Aufsichtsbehörde, zum Beispiel an deinem Wohnort oder am Sitz des Anbieters. Daten, die nur auf deinem Mac liegen, löschst du dort selbst; für Daten bei den gewählten Diensten wendest du dich an diese.`,
  },
]

export const productTermsSections: readonly Section[] = [
  {
    title: 'Anbieter und Geltungsbereich',
    body: `Radarez wird angeboten von ${name}, ${address}, E-Mail: ${email}. Diese Hinweise gelten für die aktuelle Version.`,
  },
  {
    title: 'Was Radarez macht',
    body: 'Radarez hilft dir, Slideshows als Vorbilder zu finden, eigene Beiträge zu erstellen und zu bearbeiten und sie auf den gewählten Plattformen zu veröffentlichen. Die Arbeit macht dein Mac. Die gekoppelte Handy-Webapp braucht diesen Mac eingeschaltet und im selben WLAN erreichbar. Welche Funktionen du nutzen kannst, hängt auch von Anbietern, Konten und Plattformen ab.',
  },
  {
    title: 'Eigene API-Keys und Kosten',
    body: 'Du arbeitest mit deinen eigenen Konten und API-Keys der unterstützten KI-Anbieter. Kosten, Nutzungslimits und Vertragsbedingungen klärst du direkt mit dem jeweiligen Anbieter. Der Zugang zur App enthält kein KI-Guthaben, solange nichts anderes ausdrücklich vereinbart ist. Halte deine Keys geheim und behalte die Kosten- und Limit-Einstellungen der Anbieter im Blick.',
  },
  {
    title: 'Deine Inhalte und Rechte',
    body: 'Die Rechte an deinen Inhalten bleiben bei dir. Verwende nur Material, für das du die Rechte und alle nötigen Einwilligungen hast. Dass du eine öffentliche Slideshow findest, erlaubt dir nicht, fremde Inhalte unverändert zu übernehmen. Prüfe KI-Ergebnisse und Kennzeichnungspflichten, bevor du veröffentlichst.',
  },
  {
    title: 'Veröffentlichen und erneut veröffentlichen',
    body: 'Mit dem Klick auf den Veröffentlichen-Button startest du den Versand an die gewählten Konten. Erneutes Veröffentlichen kann einen zusätzlichen Beitrag erzeugen. Ist ein Versand unklar, sieh zuerst im Konto nach. Es gelten die Regeln, Sicherheitsprüfungen und technischen Grenzen der Plattformen. Reichweite, Viralität, ständige Verfügbarkeit und die Freigabe durch eine Plattform können wir nicht versprechen.',
  },
  {
    title: 'Sicherung, Updates und Änderungen',
    body: 'Bewahre eigene Kopien wichtiger Originale und Exporte auf. Die Update-Prüfung zeigt dir veröffentlichte Versionen; lies deren Hinweise, bevor du aktualisierst. Die aktuellen Bedingungen stehen online. Deine gesetzlichen Verbraucherrechte und zwingende Haftungsregeln bleiben unberührt.',
  },
  {
    title: 'Open Source und Dienste Dritter',
    body: 'Radarez verwendet Open-Source-Komponenten, darunter Electron, React, sharp und FFmpeg. Ihre Lizenzen gelten weiter und liegen der App bei. Für externe KI- und Veröffentlichungsdienste gelten deren eigene Bedingungen.',
  },
]

export const productHelpSections: readonly Section[] = [
  {
    title: 'In fünf Schritten starten',
    body: 'Öffne die Einführung in den Einstellungen. Hinterlege deine Marke und einen API-Key, suche eine Vorlage oder starte mit einem Thema, bearbeite deine Slides und wähle beim Veröffentlichen die gewünschten Kanäle.',
  },
  {
    title: 'Am Handy weiterarbeiten',
    body: 'Aktiviere Handy-Zugang auf dem Mac und scanne den QR-Code im gleichen WLAN. Dein Mac muss eingeschaltet und Radarez geöffnet bleiben. Ein geschlossener Handy-Browser beendet bereits vom Mac übernommene Aufträge nicht.',
  },
  {
    title: 'Wenn ein Auftrag hängt',
    body: 'Öffne den gespeicherten Auftrag oder die Mitteilungen. Lies den betroffenen Arbeitsschritt und nutze dessen Fortsetzen-Aktion. Bei unklarem Versand kontrolliere zuerst das Plattformkonto. Starte keinen zweiten Versand nur wegen einer verspäteten Rückmeldung.',
  },
  {
    title: 'Updates',
    body: 'Auf dem Mac findest du „Nach Updates suchen“ im Radarez-Menü und unter Einstellungen → Über Radarez. Die Handy-Webapp erhält ihren Stand vom Mac.',
  },
  {
    title: 'Support',
    body: `Schreib an ${email} und nenne App-Version, macOS-Version, den betroffenen Schritt und die Fehlermeldung. Schick keine API-Keys, Passwörter oder ungeschwärzten persönlichen Inhalte mit.`,
  },
]
