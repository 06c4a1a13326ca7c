import { expect, test } from 'vitest'
import { prepareCreatorSlides } from '../../models/creator/art-direction.ts'
import { CREATOR_STYLES } from '../../models/creator/creator-looks.ts'
import { harmonizeTypography } from '../../models/slide/text-frames.ts'
import { approvedCreatorPlan } from '../../models/storyboard/approved-plan.ts'
import {
  cardsFromCreatorPlan,
  publicStoryboard,
  type Storyboard,
} from '../../models/storyboard/storyboard-cards.ts'
import { cardSlide } from './storyboard-slide.ts'

const long =
  'Ein Satz, den ein Mensch geschrieben hat und der länger ist als alles, was eine KI schreiben darf. '

test.each(CREATOR_STYLES.map(({ id }) => id))(
  'a card in the style "%s" is the slide that is built',
  (style) => {
    const planned = ['upper', 'lower', 'center'].map((textPosition) => ({
      title: 'Morgen in der Natur',
      body: long.repeat(5),
      imagePrompt: 'a meadow',
      visual: { motif: 'landscape', shot: 'wide', textPosition },
      icon: { name: 'leaf', placement: 'top-left', purpose: 'accent' },
    }))
    const creatorOptions = { style, accents: 'topic' }
    const [topic, format, language] = ['Natur am Morgen', 'Liste', 'de']
    const slides = cardsFromCreatorPlan({ slides: planned })
    const storyboard = { kind: 'create', slides, brief: { topic }, options: {} } as unknown as Storyboard

    const input = { creatorOptions, idea: topic, format, language, isApproved: true }
    const built = prepareCreatorSlides(approvedCreatorPlan(storyboard), input)
    const look = { creatorOptions, topic, format, language, total: slides.length }
    const shown = publicStoryboard(storyboard)!.slides.map((card, index) => cardSlide(card, index, look))
    // As `composeSlides` ends.
    for (const [index, { title, body, design, layers }] of harmonizeTypography(built).entries()) {
      const { background } = shown[index]!.design!
      expect(shown[index]).toMatchObject({ title, body, layers, design: { ...design, background } })
    }
  },
)
