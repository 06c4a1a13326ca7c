import { HELP_OVER_DIALOG, isModalOpen } from './modal-stack.ts'

/** A short explanation behind an info button. Texts are German source strings. */
export interface HelpTip {
  title: string
  text: string
  /** A guide of the help centre, or an https address. */
  more: string | null
}

/** Keyed by area and topic. */
const helpTips: Readonly<Record<string, { title?: string; text: string; more?: string }>> = {
  'automation.topics': {
    title: 'Themenquelle',
    text: 'Meine Liste nimmt deine Themen der Reihe nach. Aus Recherche und KI-Ideen schlagen jedes Mal ein neues Thema vor, nie zweimal dasselbe.',
    more: 'automation',
  },
  'automation.look': {
    title: 'Vorlage oder eigene Kombination',
    text: 'Eine Vorlage bringt Layout, Schrift und Fotos mit; mehrere wechseln sich pro Beitrag ab. Ohne Vorlage wählst du den Look selbst und jede Slide bekommt ein KI-Bild.',
    more: 'automation',
  },
  'automation.photos': {
    title: 'Woher kommen die Fotos?',
    text: 'Fotos der Vorlage, Pinterest, deine Sammlung oder eigene Uploads kosten kein Bild-Limit. Ist dein KI-Bild-Limit erreicht, nimmt die Automation automatisch die Vorlagenfotos.',
    more: 'image-limit',
  },
  'automation.catchUp': {
    title: 'Nachholen',
    text: 'War Radarez zum Termin geschlossen, entsteht der verpasste Beitrag einmal beim nächsten Start. Ältere verpasste Termine werden übersprungen.',
  },
  'automation.autopilot': {
    title: 'Freigabe oder Autopilot',
    text: 'Aus: Jeder Entwurf wartet unter Planen auf deine Freigabe. An: Fertige Entwürfe werden automatisch zu ihrem Termin gepostet; du kannst sie bis dahin aufheben.',
    more: 'automation',
  },
  'automation.running': {
    title: 'Nur bei geöffneter App',
    text: 'Automationen laufen auf deinem Mac, solange Radarez offen ist. Das Fenster darf im Hintergrund sein.',
  },
  'plan.approvals': {
    title: 'Freigabe-Queue',
    text: 'Automationen bereiten Beiträge bis zu 24 Stunden vor dem Termin vor. Öffnen, prüfen, Termin bestätigen – erst dann wird gepostet.',
    more: 'automation',
  },
  'plan.attention': {
    title: 'Braucht dich',
    text: 'Hier steht nur, was ohne dich nicht weitergeht, zum Beispiel eine Anmeldung oder ein abgelehnter Upload. Alles andere läuft von selbst.',
    more: 'publishing-status',
  },
  'plan.missed': {
    title: 'Verpasste Termine',
    text: 'Zum Termin war Radarez geschlossen, deshalb wurde nichts gesendet. Plane den Beitrag neu oder schalte „Nachholen“ in der Automation ein.',
  },
  'plan.times': {
    title: 'Planzeiten',
    text: 'Deine festen Uhrzeiten pro Kanal. Damit findet Radarez den nächsten freien Termin für einen Beitrag.',
  },
  'publish.instagramFormat': {
    title: 'Karussell oder Reel',
    text: 'Karussell: Fotos zum Wischen, Musik wählst du in Instagram. Reel: ein Video aus deinen Slides mit geprüftem Ton.',
    more: 'publishing-status',
  },
  'publish.accounts': {
    title: 'Konto pro Marke',
    text: 'Jede Marke merkt sich ihre eigenen Konten. Prüf hier, dass der Beitrag beim richtigen Profil landet.',
    more: 'channels',
  },
  'publish.music': {
    title: 'Musik & KI-Kennzeichnung',
    text: 'Radarez wählt passende Musik und setzt die KI-Kennzeichnung der Plattform, weil Bilder oder Texte mit KI entstanden sind. Die Kennzeichnung bleibt an.',
  },
  'publish.rights': {
    title: 'Rechte bestätigen',
    text: 'Du bestätigst, dass du Bilder und Texte veröffentlichen darfst. Mit „Für diese Marke merken“ musst du das für diese Marke nicht jedes Mal neu ankreuzen.',
  },
  'publish.checklist': {
    title: 'Vor dem Veröffentlichen',
    text: 'Rote Punkte musst du erledigen, gelbe sind Empfehlungen. Ein Kreisel heißt: Radarez bereitet das gerade vor.',
  },
  'publish.statusTiles': {
    title: 'Was „zu prüfen“ heißt',
    text: 'Die Plattform hat den Upload angenommen, aber noch nicht als live bestätigt. Radarez prüft weiter und bestätigt automatisch, sobald der Beitrag sichtbar ist.',
    more: 'publishing-status',
  },
  'settings.subscriptionVsKey': {
    title: 'Abo oder API-Key',
    text: 'Mit deinem ChatGPT-Abo zahlst du nichts extra, hast aber Nutzungslimits. Ein eigener API-Key rechnet pro Nutzung beim Anbieter ab.',
    more: 'chatgpt-usage',
  },
  'settings.chatgptPlan': {
    title: 'Wie viel schafft dein Abo?',
    text: 'Texte, Hooks und Beschreibungen sind leicht; KI-Bilder verbrauchen das meiste. Höhere Pläne erlauben deutlich mehr Bilder.',
    more: 'chatgpt-usage',
  },
  'settings.apiKeys': {
    title: 'Eigene API-Keys',
    text: 'Optional und sinnvoll, wenn dein Abo-Limit oft erreicht ist oder du ein bestimmtes Modell willst. Keys bleiben im Schlüsselbund deines Macs.',
    more: 'chatgpt-usage',
  },
  'settings.routing': {
    title: 'Aufgabenverteilung',
    text: 'Legt fest, welcher Anbieter Texte schreibt, Bilder analysiert und Bilder erzeugt. Der Standard passt für fast alle.',
  },
  'settings.imageRoute': {
    title: 'Bild-Erzeugung',
    text: 'KI-Bilder kosten am meisten Limit oder Guthaben. Ist es aufgebraucht, kannst du Vorlagenfotos, Pinterest oder eigene Fotos nehmen.',
    more: 'image-limit',
  },
  'design.safeZone': {
    title: 'Sicherheitszone',
    text: 'Am Rand liegen bei TikTok, Instagram und Shorts Buttons und Beschreibung. Text in dieser Zone wird verdeckt.',
  },
  'design.wordLimit': {
    title: 'Wortlimit',
    text: 'Pro Slide liest man nur wenige Sekunden. Kurze Sätze halten Zuschauer länger in der Slideshow.',
  },
  'design.hookLength': {
    title: 'Kurzer Hook',
    text: 'Die erste Slide entscheidet, ob jemand weiterwischt. Ein Hook mit wenigen Wörtern wirkt am stärksten.',
  },
  'design.platform': {
    title: 'Geprüft für',
    text: 'Sicherheitszonen und Formate unterscheiden sich je Plattform. Der Check prüft deine Slides für die angezeigte Plattform.',
  },
  'templates.mine': {
    title: 'Meine Vorlagen',
    text: 'Speichere einen gelungenen Beitrag als Vorlage. Neue Slideshows und Automationen übernehmen dann Layout, Schrift und Fotos.',
  },
  'templates.collections': {
    title: 'Bildsammlungen',
    text: 'Eigene Fotos oder Pinterest-Bilder an einem Ort. Automationen und neue Slideshows nehmen Fotos daraus, ganz ohne Bild-Limit.',
    more: 'image-limit',
  },
}

export function helpTipFor(key: string): HelpTip | null {
  const tip = Object.hasOwn(helpTips, key) ? helpTips[key] : undefined
  return tip ? { title: tip.title ?? '', text: tip.text, more: tip.more ?? null } : null
}

const imageLimitPrompts = {
  planChatgpt: 'Das Bild-Limit deines ChatGPT-Abos ist für heute erreicht. Wie möchtest du weitermachen?',
  rateChatgpt: 'ChatGPT begrenzt gerade die Bildanfragen. Wie möchtest du weitermachen?',
  planApi: 'Das Bild-Guthaben deines KI-Anbieters ist aufgebraucht. Wie möchtest du weitermachen?',
  rateApi: 'Dein Bild-Anbieter nimmt gerade keine weiteren Bilder an. Wie möchtest du weitermachen?',
}

/** Why image creation stopped, as the creation job records it. */
interface ImageStop {
  reason?: string
  provider?: string
  kind?: string
}

/** What a creation with missing pictures is headed. */
export function imageLimitTitle(limit?: ImageStop | null): string {
  return limit?.reason === 'failed' ? 'Bilder fehlen' : 'Bild-Limit erreicht'
}

/** The question above the ways to go on when images have stopped. */
export function imageLimitPrompt(limit?: ImageStop | null): string {
  if (limit?.reason === 'failed') {
    return 'Ein Bild konnte nicht erstellt werden. Wie soll es weitergehen?'
  }
  const rate = limit?.kind === 'rate'
  if (limit?.provider === 'api') return rate ? imageLimitPrompts.rateApi : imageLimitPrompts.planApi
  return rate ? imageLimitPrompts.rateChatgpt : imageLimitPrompts.planChatgpt
}

/** Tells an open help centre which guide to show: the detail is { guide: string | null }. */
export const HELP_EVENT = 'radarez:help'

/** The address of help, or of one guide, without the leading "#". */
export function helpHash(guide?: string | null): string {
  return guide ? `help?guide=${encodeURIComponent(guide)}` : 'help'
}

/** Opens the help centre, at a guide when one is named. An https address opens in a window of its own. */
export function openHelpGuide(target?: string | null): void {
  if (typeof window === 'undefined') return
  if (target?.startsWith('https://')) {
    window.open(target, '_blank', 'noopener,noreferrer')
    return
  }
  const detail = { guide: target || null }
  if (isModalOpen()) return void window.dispatchEvent(new CustomEvent(HELP_OVER_DIALOG, { detail }))
  window.dispatchEvent(new CustomEvent(HELP_EVENT, { detail }))
  window.location.hash = helpHash(target)
}

/** The guide that an address names, or null. */
export function helpGuideFromHash(hash: string = globalThis.location?.hash ?? ''): string | null {
  const [page, query = ''] = hash.replace(/^#/, '').split('?')
  return page === 'help' ? new URLSearchParams(query).get('guide') || null : null
}
