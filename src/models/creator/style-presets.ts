import { deepFreeze } from '../core/deep-freeze.ts'
import { creatorFormatParent, creatorFormatSlideCount } from './creator-formats.ts'
import { type CreatorMood, creatorStyleShownAs, type StylePresetId } from './creator-looks.ts'

// The ready combinations of structure, look, mood and photos that the create brief offers.

export interface StylePreset {
  readonly id: StylePresetId
  readonly label: string
  readonly line: string
  readonly format: string
  readonly style: string
  readonly mood: CreatorMood
  readonly photos: 'ai' | 'text'
  readonly slides: number
  /** Name of a starter photo. */
  readonly photo?: string
}

const presets: [StylePreset, ...StylePreset[]] = [
  {
    id: 'passend',
    label: 'Passend',
    line: 'Aufbau passend zu deiner Idee, weiße Schrift mit Kontur.',
    format: 'Passend zum Thema',
    style: 'ugc',
    mood: 'natural',
    photos: 'ai',
    slides: 6,
    photo: 'travel-1',
  },
  {
    id: 'liste',
    label: 'Liste',
    line: 'Ein Versprechen, dann ein nummerierter Tipp pro Slide in weißen Textboxen.',
    format: 'Tipp-Liste',
    style: 'box',
    mood: 'natural',
    photos: 'ai',
    slides: 7,
    photo: 'food-1',
  },
  {
    id: 'story',
    label: 'Story',
    line: 'Ein Moment aus deiner Sicht, Slide für Slide, Text im unteren Drittel.',
    format: 'POV-Story',
    style: 'minimal',
    mood: 'warm',
    photos: 'ai',
    slides: 6,
    photo: 'app-1',
  },
  {
    id: 'zitat',
    label: 'Zitat',
    line: 'Ein starker Satz pro Slide, ruhig in Serifenschrift auf dunklen Bildern.',
    format: 'Zitat-Stack',
    style: 'editorial',
    mood: 'mystic',
    photos: 'ai',
    slides: 6,
    photo: 'chapel-01',
  },
  {
    id: 'notiz',
    label: 'Notiz',
    line: 'Wie eine Handy-Notiz: dunkler Text auf Weiß, ohne Fotos.',
    format: 'Checkliste',
    style: 'notes',
    mood: 'natural',
    photos: 'text',
    slides: 6,
  },
  {
    id: 'produkt',
    label: 'Produkt',
    line: 'Problem, Lösung und ein klarer Abschluss mit deiner Marke, in großer Schrift.',
    format: 'App-Promo',
    style: 'bold',
    mood: 'natural',
    photos: 'ai',
    slides: 6,
    photo: 'app-2',
  },
]

const [defaultPreset] = presets

export const STYLE_PRESETS: readonly StylePreset[] = deepFreeze(presets)
export const DEFAULT_STYLE_PRESET: StylePresetId = defaultPreset.id

/** What previews show when nothing else gives a photo. */
export const DEFAULT_PREVIEW_PHOTO = '/ui/starter/thumbs/travel-1.jpg'

export interface StyleGuide {
  readonly line: string
  readonly bestFor: string
  readonly photo?: string
}

/** What each look is and suits. */
export const STYLE_GUIDES = deepFreeze<Record<string, StyleGuide>>({
  ugc: {
    line: 'Weiße Schrift mit schwarzer Kontur, wie auf TikTok.',
    bestFor: 'POV, nahbare Alltagsbeiträge',
    photo: 'italy-01',
  },
  box: {
    line: 'Schwarze Schrift in weißen Textboxen.',
    bestFor: 'Listen, Tipps, schnelle Infos',
    photo: 'food-1',
  },
  minimal: {
    line: 'Große, schlichte Schrift mit viel Ruhe.',
    bestFor: 'Tipps, Checklisten, Mythos & Wahrheit',
    photo: 'rules-01',
  },
  editorial: {
    line: 'Ruhige Serifenschrift, feine Linie, Magazin-Abstände.',
    bestFor: 'Glaube, Lifestyle, Zitate, Premium',
    photo: 'mindful-1',
  },
  bold: {
    line: 'Große Großbuchstaben, wenige Worte pro Slide.',
    bestFor: 'Produkte, klare Ansagen, Hooks',
    photo: 'app-2',
  },
  journal: {
    line: 'Handschrift wie eine kleine Notiz.',
    bestFor: 'Persönliche Gedanken, Tagebuch-Stil',
    photo: 'study-2',
  },
  notes: {
    line: 'Wie eine Handy-Notiz: dunkler Text auf Weiß, ohne Fotos.',
    bestFor: 'Learnings, Meinungen, Listen',
  },
  tiktok: {
    line: 'Wie echter TikTok-Text: weiß mit schwarzer Kontur.',
    bestFor: 'Trends, Storytime, schnelle Hooks',
    photo: 'gymtips-01',
  },
})

export function stylePresetById(id: unknown): StylePreset | null {
  return presets.find((preset) => preset.id === id) ?? null
}

export function styleGuide(look: string): StyleGuide | null {
  return Object.hasOwn(STYLE_GUIDES, look) ? (STYLE_GUIDES[look] ?? null) : null
}

export function presetPhotoUrl(
  preset: StylePreset | null | undefined,
  { small = true }: { small?: boolean } = {},
): string {
  return preset?.photo ? `/ui/starter/${small ? 'thumbs/' : ''}${preset.photo}.jpg` : ''
}

export interface PresetMatch {
  preset: StylePreset
  /** The options differ from the preset. */
  adjusted: boolean
}

/** The preset that stands for the current options. */
export function matchStylePreset({
  preset,
  format,
  style,
}: {
  preset?: unknown
  format?: unknown
  style?: unknown
} = {}): PresetMatch {
  const structure = creatorFormatParent(format)
  const look = creatorStyleShownAs(style)
  const hasStructure = (candidate: StylePreset) => creatorFormatParent(candidate.format) === structure
  const hasLook = (candidate: StylePreset) => candidate.style === look
  const fits = (candidate: StylePreset) => hasStructure(candidate) && hasLook(candidate)

  const named = stylePresetById(preset)
  const fitting = named && fits(named) ? named : presets.find(fits)
  if (fitting) return { preset: fitting, adjusted: false }
  const closest = named ?? presets.find(hasStructure) ?? presets.find(hasLook) ?? defaultPreset
  return { preset: closest, adjusted: true }
}

export interface PresetCreateOptions {
  preset: StylePresetId
  format: string
  style: string
  mood: CreatorMood
  photos: 'ai' | 'text'
  slideCount: number
}

/** What the create brief sets when a preset is picked. */
export function presetCreateOptions(
  preset: StylePreset | null | undefined,
  { format = null }: { format?: string | null } = {},
): PresetCreateOptions | null {
  if (!preset) return null
  const { id, style, mood, photos, slides } = preset
  return {
    preset: id,
    format: format || preset.format,
    style,
    mood,
    photos,
    slideCount: format ? creatorFormatSlideCount(format) : slides,
  }
}

export interface PresetSuggestion {
  preset: StylePreset
  format: string | null
  reason: string
}

interface SuggestionRule {
  words: RegExp
  preset: StylePresetId
  format?: string
  reason: string
}

const suggestionRules: readonly SuggestionRule[] = [
  {
    words: /\b(?:pov|wenn du|when you|stell dir vor|imagine)\b/i,
    preset: 'story',
    reason: 'Deine Idee klingt nach einem Moment aus Sicht der Leute.',
  },
  {
    words:
      /vorher\s*(?:\/|und|&|vs\.?)?\s*nachher|before\s*(?:\/|and|&|vs\.?)\s*after|\b(?:verwandlung|transformation|glow.?up)\b/i,
    preset: 'story',
    format: 'Vorher/Nachher',
    reason: 'Deine Idee beschreibt eine Veränderung.',
  },
  {
    words: /\b(?:mythos|mythen|myth|irrtum|irrtümer|falsch|wahrheit|truth)/i,
    preset: 'liste',
    format: 'Mythos & Wahrheit',
    reason: 'Deine Idee räumt mit einem Irrtum auf.',
  },
  {
    words: /\b(?:zitat|quote|vers|bibel|bible|psalm|gebet|prayer)/i,
    preset: 'zitat',
    reason: 'Deine Idee lebt von starken Sätzen.',
  },
  {
    words: /\b(?:apps?|produkt|product|tool|angebot)\b/i,
    preset: 'produkt',
    reason: 'Deine Idee stellt ein Produkt vor.',
  },
  {
    words: /\b(?:checklist|packliste|notizen|notes|gelernt|learned)/i,
    preset: 'notiz',
    reason: 'Deine Idee passt zu einer kurzen Notiz.',
  },
  {
    words:
      /\d\s+(?:tipps?|fehler|wege|dinge|gründe|ideen|tips?|ways|things|mistakes|reasons|ideas)\b|\b(?:tipps?|ideen)\b/i,
    preset: 'liste',
    reason: 'Deine Idee klingt nach einer Liste.',
  },
]

/** The preset that the words of an idea ask for. */
export function suggestStylePreset(idea: unknown): PresetSuggestion | null {
  const text = String(idea ?? '')
  if (!text.trim()) return null
  const rule = suggestionRules.find(({ words }) => words.test(text))
  return {
    preset: stylePresetById(rule?.preset) ?? defaultPreset,
    format: rule?.format ?? null,
    reason: rule?.reason ?? 'Ein vielseitiger Start für fast jedes Thema.',
  }
}
