/*
 * Shows the news of a version as a modal with a fixed list and two ways on: close it or go to the
 * tour. It keeps no state and stores no mark; both outcomes go to the parent through callbacks,
 * and the parent decides what is remembered and shown next.
 */
import './WhatsNew.css'
import { Bot, Clapperboard, type IconNode, LayoutTemplate, Palette, Play, Radio } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'

/**
 * Texts stand here in German and are translated only at render, so a changed wording also changes
 * what is passed to t. The title doubles as the list key and must stay unique.
 */
const WHATS_NEW_ITEMS: readonly { icon: IconNode; title: string; text: string }[] = [
  {
    icon: Palette,
    title: 'Neues Design',
    text: 'Ruhig und dunkel, mit Blau nur dort, wo du handeln kannst. Passt sich jeder Fenstergröße an.',
  },
  {
    icon: LayoutTemplate,
    title: 'Text, Stil, Storyboard',
    text: 'Schreib dein Thema, wähl einen Stil und prüf das Storyboard, bevor die Slides entstehen.',
  },
  {
    icon: Clapperboard,
    title: 'Video-Studio',
    text: 'Eine eigene Seite für Timeline, Übergänge, Textanimationen und Beats.',
  },
  {
    icon: Radio,
    title: 'Kanäle auf einen Blick',
    text: 'Jeder Kanal steht in einer Zeile mit Status, Posts von heute und Ergebnissen.',
  },
  {
    icon: Bot,
    title: 'Assistent in der Kopfzeile',
    text: 'Der Assistent sitzt oben und verdeckt nichts mehr.',
  },
]

/**
 * Dismissing the modal and the plain button both end in onClose; only the primary button calls
 * onTour, without calling onClose as well.
 */
export default function WhatsNew({ onClose, onTour }: { onClose: () => void; onTour: () => void }) {
  const { t } = useLocale()
  return (
    <Modal
      title={t('Neu in 3.0')}
      summary={t('Radarez sieht neu aus und führt dich klarer vom Thema zum Post.')}
      onClose={onClose}
      initialFocus=".button-primary"
      actions={
        <>
          <Button onClick={onClose}>{t('Schließen')}</Button>
          <Button look="primary" icon={Play} onClick={onTour}>
            {t('Tour ansehen')}
          </Button>
        </>
      }
    >
      <ul className="whats-new">
        {WHATS_NEW_ITEMS.map(({ icon, title, text }) => (
          <li key={title}>
            <Icon icon={icon} size={18} />
            <div>
              <strong>{t(title)}</strong>
              <p>{t(text)}</p>
            </div>
          </li>
        ))}
      </ul>
    </Modal>
  )
}
