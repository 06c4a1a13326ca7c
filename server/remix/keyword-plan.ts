/*
 * Turns a free-text wish in German or English into an edit plan by looking for known words,
 * without asking a model. The text is cut into parts, wishes for all photos are lifted out of
 * parts about slides, and the remaining general parts go to the image or the text direction. A
 * part that adds a slide and names a logo becomes one inserted slide; other wishes about single
 * slides leave no trace in the plan.
 */
import { clipText } from '../../src/models/core/clip-text.ts'
import { latePattern, type Test } from '../../src/models/core/late-pattern.ts'
import type { EditPlan, SlideInsert } from '../../src/models/remix/edit-plan.ts'

/** Matches whole words of any script; an entry that ends in a hyphen matches every word that begins so. */
function anyOf(entries: string): Test {
  const words = entries
    .split(' ')
    .map((entry) => (entry.endsWith('-') ? `${entry.slice(0, -1)}[\\p{L}\\p{N}]*` : entry))
  return latePattern(() => new RegExp(`(?<![\\p{L}\\p{N}])(?:${words.join('|')})(?![\\p{L}\\p{N}])`, 'iu'))
}

const slideWords = 'slide folie seite'
const namesSlide = anyOf(slideWords)
/**
 * A slide word with a number, as in "Folie 4" or "slide3", points to a single slide even without
 * an adding word.
 */
const namesNumber = new RegExp(`(?<![\\p{L}\\p{N}])(?:${slideWords.replaceAll(' ', '|')})\\s*\\d+`, 'iu')
const adds = anyOf('hinzu- ergänz- zusätzlich- add- extra neue new füge einbau-')
const namesLogo = anyOf('logo payoff slogan claim marke brand')
const namesLook = anyOf(
  'bild bilder foto fotos farbe farben färb- einfärb- color- colour- image- photo- picture- look licht light- schwarz- weiß- black white rot red blau blue grün green gelb yellow warm- kalt- kühl- cold cool dunkel- dark- hell- bright- sepia vintage kino- cinematic',
)

const namesAllPhotos = anyOf('bilder fotos photos images pictures')

const isAboutSlides = (part: string) => (namesSlide.test(part) && adds.test(part)) || namesNumber.test(part)

/** Takes a wish for all photos out of a sentence that goes on about single slides. */
function withoutPhotoWishes(part: string): string[] {
  if (!isAboutSlides(part)) return [part]
  const clauses = part.split(/\s+(?:und|and)\s+/i)
  // A clause of one word stays with its slide: in "neue Folie mit Text und Bilder" the last word
  // is no wish of its own.
  const isForPhotos = (clause: string) =>
    !isAboutSlides(clause) && clause.includes(' ') && namesAllPhotos.test(clause)
  const rest = clauses.filter((clause) => !isForPhotos(clause))
  return [...clauses.filter(isForPhotos), rest.join(' und ')]
}

/** Keeps wishes for photos and for texts apart, and wishes about single slides out of both. */
export function planFromKeywords(text: string, slideCount: number): EditPlan {
  // Cuts after sentence marks, and at "und" or "and" when an article follows closely. So "rot und
  // füge noch eine Folie" is cut here, while "rot und füge am Ende eine Folie" stays whole until
  // withoutPhotoWishes takes it apart.
  const parts = text
    .split(/(?<=[.!?;])\s+|\s+(?:und|and)\s+(?=(?:\S+\s+)?(?:noch\s+)?(?:eine|einen|ein|a|an)\s)/i)
    .map((part) => part.trim())
    .flatMap(withoutPhotoWishes)
    .filter(Boolean)
  const general = parts.filter((part) => !isAboutSlides(part))
  const joined = (isPart: (part: string) => boolean) => clipText(general.filter(isPart).join(' '), 400)
  const wantsLogo = parts.some((part) => namesSlide.test(part) && adds.test(part) && namesLogo.test(part))
  const logoSlide: SlideInsert = {
    after: slideCount,
    purpose: 'logo-payoff',
    title: '',
    body: '',
    imageDirection: '',
    sticker: '',
    useLogo: true,
    overlay: null,
  }
  // A general part lands in exactly one direction, since both use the same test.
  return {
    imageDirection: joined((part) => namesLook.test(part)),
    textDirection: joined((part) => !namesLook.test(part)),
    slides: [],
    order: [],
    insert: wantsLogo ? [logoSlide] : [],
  }
}
