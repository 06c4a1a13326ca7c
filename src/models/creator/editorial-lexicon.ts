import { type JsonRecord, recordOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { GENERATED_TEXT_BUDGET } from '../slide/text-budget.ts'

// The editorial advice that every plan of a new slideshow is written with. Written and reviewed by hand: nothing
// in it is learned, fetched or scored.

/** Changes with every change of the texts below; drafts remember which one wrote them. */
export const CAROUSEL_LEXICON_VERSION = '2026-10-07.1'

const sourceIds = [
  'tiktok-carousel',
  'canva-flow',
  'reddit-format',
  'reddit-ai-workflow',
  'reddit-specificity',
  'x-educational-story',
]

const terms = {
  hook: 'A specific reason for this audience to stop: a recognizable moment, useful question, concrete contrast or surprising detail. The deck must deliver what the cover implies.',
  'visual-hook':
    'The first image makes the situation or subject tangible before reading: an action, telling detail, scale or meaningful contrast. Beauty alone is not the idea.',
  'swipe-reason':
    'Each slide changes what the reader knows: example, distinction, consequence, next step or resolution. Do not spread one vague sentence over several slides.',
  payoff:
    'Answer the real cover question with something usable or understandable; give useful information early instead of withholding everything until the final slide.',
  'musical-hook':
    'A fitting first musical phrase and emotional tone can support the opening. Use available licensed audio; do not invent trend status, beat detection or sound performance.',
  originality:
    'Choose an angle from the supplied audience, topic and product facts. No copied creator scripts, fabricated personal experiences, unsupported statistics or generic motivational filler.',
}

/** By stored format; hidden and former formats keep their own. */
const narratives: Readonly<Record<string, string>> = {
  'Passend zum Thema':
    'Choose the narrative approach that best serves this exact topic and audience. You may combine a question, everyday scene, contrast, short story, explanation or reflection. There is no mandatory marketing funnel, problem/solution sequence, product mention or CTA. Let the subject set the rhythm.',
  Alltagsszene:
    'Start from an ordinary recognizable action or situation. Let a telling detail and a small change reveal the point; it need not become a lesson, success story or sales pitch.',
  'Frage & Antwort':
    'Ask a specific question the intended reader could actually have. Answer it plainly, then add useful nuance or a concrete example; do not artificially withhold the answer.',
  'Persönliche Reflexion':
    'Use a close, conversational reflective voice with honest uncertainty and nuance. Invite recognition rather than giving universal advice. Never fabricate a first-person experience, testimonial or diary entry; use second person or clearly illustrative framing unless the user supplied the experience.',
  'Wissen einfach erklärt':
    'Make one real concept understandable with a concrete example and one helpful distinction. Preserve factual and religious nuance. Do not invent exact quotes, history or sources; no textbook intro or needless terminology.',
  'Überraschender Vergleich':
    'Connect two genuinely comparable situations or objects to make an idea clearer. Explain the limits of the analogy; surprise must come from the insight, not invented facts.',
  Perspektivwechsel:
    'Show the same situation from another plausible viewpoint, then what that changes. Keep both views recognizable and respectful; no straw man, caricature or compulsory moral.',
  'Ruhiger Impuls':
    'Use a few precise, spacious thoughts, a relevant image and a gentle open ending. It can be contemplative without becoming a stack of vague affirmations. No forced how-to, miracle promise or sales close.',
  'How-to':
    'Show a recognizable task, then an immediately usable first move, a concrete example and a realistic finish. Do not merely rename abstract advice as steps.',
  'Fehler & Lösung':
    'Name one specific behavior and its consequence, show a workable replacement in the same situation, then the expected practical difference without guarantees or blame.',
  Checkliste:
    'Use observable checks someone can actually answer, grouped around one decision. Each item changes the decision; avoid a bag of generic tips.',
  'Mythos & Wahrheit':
    'Use a real, qualified misconception or question, not a fabricated straw man. Correct it early, add a concrete distinction and example. Beliefs/traditions can differ; do not repeat Mythos/Wahrheit labels on every slide.',
  'Mini-Story':
    'One recognizable situation, a small tension, a choice and a credible outcome. Fictional illustrative scenes are not personal testimony. Vary distance and action while keeping the same character coherent if continued.',
  'Produkt-Use-Case':
    'Legacy optional direction: show an everyday use only if the supplied product facts genuinely help the topic. Product mention is optional, never forced onto every slide. No mandatory conversion funnel; never invent features, screens, reviews or results.',
  'Tipp-Liste':
    'A numbered list deck: a specific cover promising a concrete number of tips for one clear goal, then exactly one tip per slide with a short why or example, numbered in order. Each tip must be specific and actionable for this audience, not generic filler; match the number on the cover to the tips actually delivered. A short closing slide may summarize; no forced CTA.',
  'POV-Story':
    'A second-person POV deck: the cover sets a recognizable situation the audience lives through ("POV: ..."), each slide advances that same moment by one beat, ending on a small recognition or turn. Write it as an illustrative scene, never as a fabricated personal testimony or real event.',
  'Vorher/Nachher':
    'A before/after deck: show one concrete starting state, the specific change that was made and the realistic result. Keep the comparison honest and plausible; no invented numbers, timeframes, transformations, testimonials or guaranteed results. Before and after slides should be visually comparable.',
  'Zitat-Stack':
    'A quote-stack deck: a cover naming the theme, then one short, strong standalone line per slide. Write original lines in the brand voice. Only attribute a quote to a real person if the user supplied it with its source; never invent attributions, famous quotes or scripture references.',
  'App-Promo':
    'A user-selected product promo: a hook naming a real problem of the audience, two or three slides showing how the supplied product facts address it, and one plain, honest call to action on the final slide naming only the supplied brand. Use only features in the supplied brand description; never invent features, screens, prices, reviews, user counts or results; no fake urgency.',
  'Schritt für Schritt':
    'Give ordered executable actions with concrete objects or decisions; prerequisites first, result last. Do not add steps merely to fill the chosen count.',
}
const anyNarrative =
  'Propose clearly different narrative angles, using the listed formats only when they fit.'

const textStyles: Readonly<Record<string, string>> = {
  box: 'USER-CHOSEN TEXT STYLE: black text in white caption boxes, familiar social-video sans-serif. Short spoken lines; with text boxes at most two short lines per field. No banner, brand slogan, generic footer or decorative swipe arrows. This is a design preference, not evidence of reach.',
  editorial:
    'USER-CHOSEN TEXT STYLE: a calm editorial serif. One short standalone line per slide in the title; body usually empty. No outline style, banner, brand slogan or generic footer. This is a design preference, not evidence of reach.',
  bold: 'USER-CHOSEN TEXT STYLE: big bold capitals. Cover at most 5 words, titles at most 6 words, plain words that read well in capitals; body one short line. No banner, brand slogan or generic footer. This is a design preference, not evidence of reach.',
  journal:
    'USER-CHOSEN TEXT STYLE: handwriting. Personal, short, like a handwritten note. Never fabricate a personal experience. This is a design preference, not evidence of reach.',
  notes:
    'USER-CHOSEN TEXT STYLE: a phone notes page, dark text on white, no photo behind it. Plain notes-app voice: a short title line and 1–3 short lines or list items, no emojis, no hashtags. This is a design preference, not evidence of reach.',
}
const socialTextStyle =
  'USER-CHOSEN TEXT STYLE: usually a compact central block of centered white, bold familiar social-video sans-serif with a black outline. No magazine layouts, ornate headline font, banner, brand slogan, generic footer or decorative swipe arrows. Use upper/lower placement only to avoid covering the scene’s important subject. This is a design preference, not evidence of reach.'

const profiles = {
  'everyday-editorial':
    'Choose imagery from the actual topic and supplied brand; do not import religious motifs or any other brand’s identity.',
  'brevantis-everyday-faith':
    'BREVANTIS — USER-CHOSEN VISUAL WORLD, not an algorithm claim: Christian faith in everyday life can be shown through people and acts of care, landscapes, weather, darkness, mystery, animals, churches, worn devotional objects, rosaries, crucifixes, sacred art, statues, reliquaries or relic-related settings when relevant. Select only motifs that actually express this topic; do not rotate categories as decoration. Night, rain, fog and an unlit chapel are allowed without horror or sensational supernatural claims. Sacred art may be expressive or mystical; distinguish an artistic depiction from a documentary miracle or an authenticated relic. Do not invent artifact provenance, Bible quotations, historical facts or denominational agreement. Avoid automatic beige interiors, sunset crosses, candles, staged hands and identical tabletop still lifes. They are allowed when meaningful, not the default for every slide.',
}

const topicBeforeProduct =
  "TOPIC BEFORE PRODUCT: Brand information is audience and tone context, not an instruction to advertise. Unless the user's topic explicitly requests this product or the optional product-use or app/product promo direction is selected, do not put the brand/product name, features, app invitation or sales bridge in slide text. Do not replace a substantive topic with the brand's default routine. For Brevantis, a topic about a tradition, question, animal, religious object or Halloween must actually explore that subject rather than automatically becoming a prayer-before-scrolling deck. Phones are optional, not a recurring signature prop. A relevant reflection, curiosity or explanation can stand on its own without a lesson or CTA."

const { prompt, slideWords } = GENERATED_TEXT_BUDGET
const editorialPass = `EDITORIAL PASS IN THIS SAME RESPONSE: privately consider three genuinely different cover angles, choose the most specific truthful one, and revise it before returning the plan. Prefer concrete nouns, actions and everyday spoken language. Avoid generic covers such as '5 Tipps für mehr Achtsamkeit', 'Entdecke die Kraft ...' and blanket moral lessons. A cover may stand alone with an empty body. Keep each slide to one short sentence or two, about ${prompt.slideWords - 6}–${prompt.slideWords} words in total and never more than ${slideWords}: the design check flags longer slides and longer text is cut automatically. Correctness matters more than squeezing in detail. Do not fill every slide with a title plus an explanatory paragraph. No forced cliffhangers, repeated summaries, engagement bait, invented facts or compulsory product mention. Close with a useful thought/action, not an automatic save/follow command. For topic suggestions, produce six distinct situations or questions rather than six rewrites of one hook; state why each fits the supplied brand, never label a suggestion a verified trend.`

const visualStory =
  'VISUAL STORY: choose the actual scene, action and focal subject for each slide. Change subject/action, camera distance or setting when the story advances; keep characters coherent when recurring. Shared visualDirection describes compatible colors and image character, not mandatory identical lighting, room, pose or composition. Make each imagePrompt self-contained with subject, action, surroundings, framing and credible light. Keep faces, hands and meaningful artifacts out of the chosen text area. No text, lettering, app interface or logos baked into backgrounds.'

const finalEdit =
  'FINAL SELF-EDIT: does the cover promise something this deck actually provides; does every slide add a concrete new beat; could the copy belong unchanged to any brand; are image prompts meaningfully different; do subjects look plausible and respectful; is religious symbolism relevant rather than decorative; will text fit without becoming tiny? Correct weak answers now, within this single plan. No numerical viral score, fake validation seal or additional generation calls.'

interface LexiconInput {
  brand?: unknown
  format?: unknown
  creatorOptions?: unknown
}

/** The part of a plan's prompt that holds the lexicon. */
export function carouselLexiconPrompt({ brand, format, creatorOptions }: LexiconInput): string {
  const profile = profileOf(brand)
  const options = recordOf(creatorOptions)
  return [
    `EDITORIAL LEXICON ${CAROUSEL_LEXICON_VERSION}; profile ${profile}. This is curated design guidance and practitioner hypotheses, not trained weights or a promise of virality. User topic, chosen count and supplied brand facts remain authoritative.`,
    topicBeforeProduct,
    ...Object.entries(terms).map(([term, meaning]) => `${term}: ${meaning}`),
    `NARRATIVE DIRECTION (adapt, combine or loosen when the subject requires it; not a mandatory slide-by-slide template): ${ownEntry(narratives, format) ?? anyNarrative}`,
    editorialPass,
    visualStory,
    peopleDirection(options),
    profiles[profile],
    ownEntry(textStyles, options.style) ?? socialTextStyle,
    finalEdit,
  ].join('\n')
}

/** Which lexicon wrote a plan, as jobs and drafts remember it. */
export function carouselLexiconMetadata({ brand }: LexiconInput): {
  version: string
  profileId: string
  sourceIds: string[]
} {
  return { version: CAROUSEL_LEXICON_VERSION, profileId: profileOf(brand), sourceIds: [...sourceIds] }
}

function profileOf(brand: unknown): keyof typeof profiles {
  const name = textForm(brand).replace(/\s+/g, '').toLowerCase()
  return name === 'brevantis' ? 'brevantis-everyday-faith' : 'everyday-editorial'
}

function ownEntry(table: Readonly<Record<string, string>>, key: unknown): string | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined
}

function peopleDirection({ people, characters }: JsonRecord): string {
  if (people === 'none') {
    return 'PEOPLE CHOICE: Do not include people or human figures. Use the selected topic, setting, animals or objects.'
  }
  if (people === 'people') {
    const cast = textForm(characters).trim() || 'No extra demographic or aesthetic traits were requested.'
    return `PEOPLE CHOICE: Preserve the same recurring cast across scenes. Use the user-provided character description exactly when present: ${cast}`
  }
  return 'PEOPLE CHOICE: Include people only when the topic or selected motif calls for them. Do not add demographic, body, beauty or UGC traits unless the user requested them or the scene requires them. If a person recurs, preserve identity.'
}
