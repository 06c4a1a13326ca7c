import { ArrowLeft, ChevronRight, type IconNode } from 'lucide'
import {
  type JSX,
  type KeyboardEvent,
  type ReactNode,
  useId,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { Icon } from '../../kit/Icon.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import { leaveFor, nameSection, openWithin } from './settings-section.ts'

interface Section {
  id: string
  /** Translated. */
  label: string
  icon: IconNode
  /** Is told whether it is the one that shows. */
  content: (active: boolean) => ReactNode
}

interface SettingsLayoutProps {
  title: string
  intro: string
  sections: readonly Section[]
  /** The section that the address names, if any. */
  asked: string
  /** Rises whenever it is asked for. */
  times: number
}

/** Sections side by side with their tabs; on a narrow screen, a list that leads to each. */
export function SettingsLayout({ title, intro, sections, asked, times }: SettingsLayoutProps): JSX.Element {
  const id = useId()
  const tabs = useRef<HTMLDivElement>(null)
  const narrow = useSyncExternalStore(subscribeNarrow, () => matchMedia(NARROW).matches)
  const isSection = (name: string) => sections.some((section) => section.id === name)
  const first = isSection(asked) ? asked : (sections[0]?.id ?? '')
  const [active, setActive] = useState(first)
  const [visited, setVisited] = useState<readonly string[]>([first])
  /** On a narrow screen, one section shows in place of the list. */
  const [inside, setInside] = useState(asked !== '')
  const [followed, setFollowed] = useState(times)

  const select = (section: string) => {
    setInside(true)
    setActive(section)
    setVisited((before) => (before.includes(section) ? before : [...before, section]))
  }
  if (times !== followed) {
    setFollowed(times)
    if (isSection(asked)) select(asked)
    else if (asked === '') setInside(false)
  }
  /** The list is a page of its own on a narrow screen. */
  const choose = (section: string) => (narrow ? openWithin('', section) : nameSection(section))
  const keyPressed = (event: KeyboardEvent, index: number) => {
    const last = sections.length - 1
    const next = {
      ArrowDown: index === last ? 0 : index + 1,
      ArrowUp: index === 0 ? last : index - 1,
      Home: 0,
      End: last,
    }[event.key]
    const section = next === undefined ? undefined : sections[next]
    if (!section) return
    event.preventDefault()
    nameSection(section.id)
    tabs.current?.querySelectorAll('button')[next ?? 0]?.focus()
  }

  const showsList = !narrow || !inside
  return (
    <div className="settings-page">
      {showsList ? (
        <PageHead title={title} sub={intro} />
      ) : (
        <header className="settings-back">
          <button type="button" onClick={() => leaveFor('')}>
            <Icon icon={ArrowLeft} />
            {title}
          </button>
          <h1 className="visually-hidden">{sections.find(({ id }) => id === active)?.label}</h1>
        </header>
      )}
      <div className="settings-body">
        {showsList && (
          <div
            ref={tabs}
            className="settings-tabs"
            role="tablist"
            aria-orientation="vertical"
            aria-label={title}
          >
            {sections.map((section, index) => (
              <button
                key={section.id}
                type="button"
                role="tab"
                id={`${id}-tab-${section.id}`}
                aria-controls={`${id}-panel-${section.id}`}
                aria-selected={section.id === active}
                tabIndex={section.id === active ? 0 : -1}
                onClick={() => choose(section.id)}
                onKeyDown={(event) => keyPressed(event, index)}
              >
                <Icon icon={section.icon} size={18} />
                {section.label}
                {narrow && <Icon icon={ChevronRight} />}
              </button>
            ))}
          </div>
        )}
        {/* A section once shown goes on with its work while another one shows. */}
        {sections
          .filter((section) => visited.includes(section.id))
          .map((section) => {
            const shown = section.id === active && (!narrow || inside)
            return (
              <div
                key={section.id}
                className="settings-panel"
                role="tabpanel"
                id={`${id}-panel-${section.id}`}
                aria-labelledby={`${id}-tab-${section.id}`}
                hidden={!shown}
              >
                {section.content(shown)}
              </div>
            )
          })}
      </div>
    </div>
  )
}

const NARROW = '(max-width: 600px)'

function subscribeNarrow(listener: () => void): () => void {
  const query = matchMedia(NARROW)
  query.addEventListener('change', listener)
  return () => query.removeEventListener('change', listener)
}
