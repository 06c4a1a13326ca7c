import { agentSurface } from '../clients/agent-surfaces.ts'
import { listOf, recordOf } from '../models/core/json.ts'

const AUTOMATION = 'Automation morgens und abends mit 5 Slides zu viralen Themen'

/** First things to ask, for what is on screen now. German. */
export function promptSuggestions(): string[] {
  if (agentSurface('storyboard')) {
    return ['Mach den Hook im Storyboard kürzer', 'Passt die Reihenfolge im Storyboard?']
  }
  const { draft, page } = agentSurface('app')?.snapshot() ?? {}
  if (agentSurface('editor') && draft) {
    return [
      'Formuliere die Texte stärker und kürzer',
      ...(listOf(recordOf(draft).slides).length >= 3 ? ['Neues Bild für Slide 3'] : []),
      'Füge am Ende eine CTA-Slide mit meinem Logo ein',
    ]
  }
  if (page === 'automations' || page === 'plan') return [AUTOMATION, 'Pausiere alle Automationen']
  return [AUTOMATION, 'Finde virale Ideen für meine Nische', 'Erstelle eine Slideshow aus meiner Idee']
}
