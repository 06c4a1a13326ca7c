import { PLAN_LIMITS_URL } from '../../models/ai/provider-key-pages.ts'
import { deepFreeze } from '../../models/core/deep-freeze.ts'
import { GUIDE_WORDS } from './guide-words.ts'

export interface HelpGuide {
  /** Addresses and help tips name it. */
  id: string
  group: string
  minutes: number
  title: string
  summary: string
  steps: readonly { title: string; text: string }[]
  tips: readonly string[]
  links?: readonly { label: string; href: string }[]
}

export const HELP_GROUPS = deepFreeze([
  { id: 'start', label: 'Loslegen' },
  { id: 'grow', label: 'Mehr Reichweite' },
  { id: 'publish', label: 'Posten & Status' },
  { id: 'limits', label: 'Limits & Abo' },
])

/** Short ways through the main tasks. They name every control as the app does. German. */
export const HELP_GUIDES: readonly HelpGuide[] = deepFreeze([
  {
    id: 'first-slideshow',
    group: 'start',
    minutes: 2,
    title: 'Erste Slideshow in 2 Minuten',
    summary: 'Von der Idee zum fertigen Beitrag – ohne Design-Kenntnisse.',
    steps: [
      {
        title: 'Neue Slideshow öffnen',
        text: 'Klicke auf „Neue Slideshow“ unter Start oder Beiträge.',
      },
      {
        title: 'Idee eintippen',
        text: 'Schreib unter „Worum geht es in deiner Slideshow?“ einen Satz, zum Beispiel „5 Gewohnheiten für ruhige Morgen“.',
      },
      {
        title: 'Stil wählen',
        text: 'Tippe einen der sechs Stile an. Er legt Aufbau, Schrift und Bildstimmung fest; Feinheiten stehen unter „Anpassen“.',
      },
      {
        title: 'Storyboard planen',
        text: 'Klicke auf „Storyboard planen“. Du siehst jede Slide mit Text und Bildidee und kannst sie ändern, löschen oder verschieben.',
      },
      {
        title: 'Freigeben und bauen',
        text: 'Klicke auf „Freigeben und bauen“. Erst jetzt entstehen die Bilder; du kannst die Seite dabei verlassen.',
      },
      {
        title: 'Im Editor anpassen',
        text: 'Tippe direkt auf einen Text, um ihn zu ändern. Der Design-Check oben zeigt, ob etwas abgeschnitten oder zu lang ist.',
      },
      {
        title: 'Beitrag veröffentlichen',
        text: 'Klicke auf „Veröffentlichen“, wähle deine Kanäle und bestätige die Rechte. Fertig.',
      },
    ],
    tips: [
      'Mit einer Vorlage und ihren Fotos verbrauchst du kein Bild-Limit.',
      'Gefällt dir ein Beitrag, speichere ihn als Vorlage – dann sieht der nächste genauso gut aus.',
    ],
  },
  {
    id: 'viral-remix',
    group: 'grow',
    minutes: 3,
    title: 'Virale Idee finden und eigene Version machen',
    summary: 'Was gerade gut läuft, als Vorlage für deinen eigenen Beitrag.',
    steps: [
      {
        title: 'Entdecken öffnen',
        text: 'Klicke links auf „Entdecken“ und gib ein Thema deiner Nische ein.',
      },
      {
        title: 'Auf ×N achten',
        text: 'Das Abzeichen ×N zeigt, wie viel besser ein Beitrag lief als sonst bei diesem Creator. Höher heißt: Das Thema zieht wirklich.',
      },
      { title: 'Beitrag ansehen', text: 'Öffne einen Treffer und prüfe Hook, Aufbau und Slides.' },
      {
        title: 'Eigene Version starten',
        text: 'Klicke auf „Eigene Version“. Unter „Eigenes Thema“ wählst du, was vom Original bleibt, zum Beispiel die Hook-Formel.',
      },
      {
        title: 'Vergleichen',
        text: 'Links das Original, rechts deine Version. Markierte Slides sind noch zu nah am Original – schreib sie neu.',
      },
      {
        title: 'Fertig machen',
        text: 'Klicke auf „Im Editor öffnen“, prüfe Texte und Bilder und veröffentliche.',
      },
    ],
    tips: ['Übernimm die Idee und den Aufbau, nie Texte oder Bilder 1:1.'],
  },
  {
    id: 'automation',
    group: 'grow',
    minutes: 3,
    title: 'Automation mit Autopilot morgens und abends',
    summary: 'Jeden Tag zwei fertige Beiträge – zur Freigabe oder automatisch gepostet.',
    steps: [
      {
        title: 'Automation anlegen',
        text: 'Klicke links auf „Planen“ und dort unter „Automationen“ auf „Automation erstellen“. Hast du schon eine, beginnt die nächste unter „Vorlagen“: Öffne eine Vorlage und klicke auf „Für Automation“.',
      },
      {
        title: 'Themenquelle',
        text: 'Wähle „Meine Liste“, „Aus Recherche“ oder KI-Ideen als Themenquelle.',
      },
      {
        title: 'Vorlage und Fotos',
        text: 'Wähle eine oder mehrere Vorlagen und unter „Bilder“ die Bildquelle. Fotos der Vorlage oder deiner Sammlung kosten kein Bild-Limit.',
      },
      {
        title: 'Uhrzeiten',
        text: 'Wähle im letzten Schritt die Kanäle und zwei deiner Postingzeiten, zum Beispiel 09:00 und 18:00. Andere Zeiten legst du dort über „Postingzeiten“ fest.',
      },
      {
        title: 'Freigabe oder Autopilot',
        text: 'Ohne Autopilot wartet jeder Entwurf unter „Planen“ auf dich. Mit „Automatisch posten“ geht er zum Termin von selbst raus.',
      },
      {
        title: 'Testen',
        text: 'Klicke im letzten Schritt auf „Probelauf starten“ und sieh dir den Entwurf an. Danach klicke auf „Automation starten“ oder schalte sie unter „Planen“ ein; bis dahin bleibt sie pausiert.',
      },
    ],
    tips: [
      'Automationen laufen, solange Radarez auf deinem Mac offen ist.',
      'Ist dein KI-Bild-Limit erreicht, nimmt die Automation automatisch die Vorlagenfotos und postet trotzdem.',
    ],
  },
  {
    id: 'assistant',
    group: 'start',
    minutes: 1,
    title: 'Assistent „Zavudad“ nutzen',
    summary: 'Sag in einem Satz, was du willst – Zavudad klickt sich durch die App.',
    steps: [
      { title: 'Zavudad öffnen', text: 'Klicke auf „Assistent öffnen“.' },
      {
        title: 'Sag, was du brauchst',
        text: 'Zum Beispiel „Erstelle eine Slideshow aus meiner Idee“ oder „Finde virale Ideen für meine Nische“.',
      },
      {
        title: 'Im Editor',
        text: 'Zum Beispiel „Formuliere die Texte stärker und kürzer“ oder „Neues Bild für Slide 3“.',
      },
      {
        title: 'Automationen',
        text: 'Zum Beispiel „Automation morgens und abends mit 5 Slides zu viralen Themen“ oder „Pausiere alle Automationen“.',
      },
      {
        title: 'Bestätigen',
        text: 'Bevor Zavudad den Autopilot einschaltet, fragt es dich ausdrücklich.',
      },
    ],
    tips: ['Je konkreter dein Satz, desto besser: Thema, Anzahl Slides, Uhrzeit.'],
  },
  {
    id: 'channels',
    group: 'publish',
    minutes: 2,
    title: 'Kanäle verbinden und richtige Konten pro Marke',
    summary: 'TikTok, Instagram und YouTube einmal verbinden – jede Marke postet auf ihr eigenes Profil.',
    steps: [
      { title: 'Marke wählen', text: 'Wähle unten links die Marke, für die du Konten verbinden willst.' },
      { title: 'Kanäle öffnen', text: 'Öffne „Einstellungen“ und dann „Kanäle“.' },
      {
        title: 'Verbinden',
        text: 'Klicke beim Kanal auf „Verbinden“ und melde dich im App-Browser an. Deine Zugangsdaten bleiben auf deinem Mac.',
      },
      {
        title: 'Profil prüfen',
        text: 'Der verbundene Name erscheint beim Kanal. Stimmt er nicht, melde dich mit dem richtigen Profil neu an.',
      },
      {
        title: 'Beim Veröffentlichen prüfen',
        text: 'Unter „Konten verwalten“ siehst du vor jedem Post, auf welchem Profil er landet.',
      },
    ],
    tips: ['Jede Marke merkt sich ihre eigenen Konten. Wechselst du die Marke, wechseln auch die Konten.'],
  },
  {
    id: 'publishing-status',
    group: 'publish',
    minutes: 2,
    title: 'Veröffentlichen: was die Status bedeuten',
    summary: 'Von „Geplant“ bis „Live“ – und wann du etwas tun musst.',
    steps: [
      {
        title: 'Geplant',
        text: 'Der Beitrag hat einen Termin und geht dann raus, solange Radarez offen ist.',
      },
      {
        title: 'Angenommen · Plattform prüft',
        text: 'Die Plattform hat den Upload angenommen und prüft ihn noch. Nichts tun – Radarez bestätigt automatisch, sobald er live ist.',
      },
      {
        title: 'Hochgeladen · YouTube verarbeitet',
        text: 'Das Video ist bei YouTube, wird aber noch verarbeitet. Das dauert meist ein paar Minuten.',
      },
      {
        title: 'Live',
        text: 'Der Beitrag ist öffentlich. Mit „Beitrag öffnen“ siehst du ihn auf der Plattform.',
      },
      {
        title: 'Braucht dich',
        text: 'Hier fehlt etwas, das nur du lösen kannst, zum Beispiel eine Anmeldung. Die Karte sagt dir den nächsten Schritt.',
      },
      {
        title: 'Unklar · bitte prüfen',
        text: 'Radarez konnte den Upload nicht sicher bestätigen. Schau auf der Plattform nach, bevor du erneut sendest – so vermeidest du doppelte Posts.',
      },
    ],
    tips: ['„Erneut senden“ erstellt immer einen neuen Beitrag; der alte bleibt im Verlauf.'],
  },
  {
    id: 'image-limit',
    group: 'limits',
    minutes: 1,
    title: 'Was tun, wenn ein Limit erreicht ist',
    summary: 'Bild-Limit erreicht? Dein Beitrag ist nicht verloren – so geht es weiter.',
    steps: [
      {
        title: 'Nichts geht verloren',
        text: 'Texte und alle fertigen Bilder sind gespeichert. Nur die fehlenden Slides sind markiert.',
      },
      {
        title: 'Fotos der Vorlage',
        text: 'Der schnellste Weg: Ein Klick setzt passende Vorlagenfotos ein, ohne Limit.',
      },
      {
        title: 'Pinterest-Bilder',
        text: 'Suche auf Pinterest, wähle Bilder aus – sie landen in einer Sammlung und füllen die leeren Slides.',
      },
      {
        title: 'Eigene Fotos',
        text: 'Lade eigene Fotos hoch oder nimm eine deiner Bildsammlungen.',
      },
      {
        title: 'Später erneut versuchen',
        text: 'Das Limit setzt sich nach einiger Zeit zurück. Dann erstellt Radarez nur die fehlenden Bilder neu; deine Texte bleiben.',
      },
    ],
    tips: [
      'Automationen warten nicht: Sie nehmen beim Bild-Limit automatisch die Vorlagenfotos und vermerken das im Verlauf.',
      'Eigene Bildsammlungen sind die beste Vorbereitung – sie funktionieren immer.',
    ],
  },
  {
    id: 'chatgpt-usage',
    group: 'limits',
    minutes: 2,
    title: 'Wie viel schafft mein ChatGPT-Abo?',
    summary: 'Ehrliche Faustregeln für Plus, Pro und höhere Pläne.',
    steps: [
      {
        title: 'Texte sind leicht',
        text: 'Hooks, Slide-Texte und Beschreibungen verbrauchen wenig. Damit kommst du mit jedem Abo weit.',
      },
      {
        title: 'KI-Bilder sind der große Posten',
        text: 'Jedes KI-Bild kostet deutlich mehr als Text. Eine Slideshow mit sechs KI-Bildern zählt also viel stärker als sechs Texte.',
      },
      {
        title: 'Plus: normaler Alltag',
        text: 'Für ein paar Slideshows am Tag reicht Plus gut, wenn die meisten mit Fotos der Vorlage oder deiner Sammlung entstehen. Mit KI-Bildern sind eher ein bis zwei Slideshows pro Tag realistisch.',
      },
      {
        title: 'Pro und höher: viel mehr Bilder',
        text: 'Höhere Pläne erlauben deutlich mehr Bildgenerierung, etwa für tägliche Automationen mit KI-Bildern.',
      },
      {
        title: 'Limits setzen sich zurück',
        text: 'OpenAI zählt die Nutzung in Zeitfenstern, zum Beispiel über einige Stunden und pro Woche, und ändert die Grenzen gelegentlich. Die aktuellen Werte stehen bei OpenAI.',
      },
      {
        title: 'Alternative für Bilder',
        text: 'Hinterlege unter Einstellungen › KI-Anbieter einen API-Key von OpenAI und wähle OpenAI unter „Welche KI übernimmt was?“ für die Bild-Erzeugung. Dann zahlst du pro Bild direkt beim Anbieter und bist unabhängig vom Abo-Limit.',
      },
    ],
    tips: ['Diese Angaben sind Faustregeln, keine offiziellen Kontingente.'],
    links: [{ label: 'Aktuelle Limits bei OpenAI', href: PLAN_LIMITS_URL }],
  },
])

export const guideById = (id: string | null): HelpGuide | undefined =>
  HELP_GUIDES.find((guide) => guide.id === id)

/** The guides that hold every word of the query, in either language; those that name it in their title first. */
export function searchGuides(query: string, translate: (text: string) => string): readonly HelpGuide[] {
  const terms = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (terms.length === 0) return HELP_GUIDES
  const both = (texts: readonly string[]) =>
    texts
      .flatMap((text) => [text, translate(text)])
      .join(' ')
      .toLowerCase()
  return HELP_GUIDES.map((guide) => {
    const head = both([guide.title, GUIDE_WORDS[guide.id] ?? ''])
    const all = `${head} ${both([guide.summary, ...guide.steps.flatMap(({ title, text }) => [title, text])])}`
    const isMatch = terms.every((term) => all.includes(term))
    return { guide, isMatch, score: terms.filter((term) => head.includes(term)).length }
  })
    .filter(({ isMatch }) => isMatch)
    .sort((a, b) => b.score - a.score)
    .map(({ guide }) => guide)
}
