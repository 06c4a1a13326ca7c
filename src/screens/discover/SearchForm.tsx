import { Link, Search } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button, type ButtonProps } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { pressCount } from '../../kit/stray-presses.ts'
import { looksLikeLink } from '../../models/discover/post-link.ts'
import type { DiscoverPage } from './use-discover-view.ts'
import type { Research } from './use-research.ts'

/** One field for a topic, a pasted link, or words among the saved posts. */
export function SearchForm({ page, research }: { page: DiscoverPage; research: Research }): JSX.Element {
  const { t } = useLocale()
  const { scope, searchValue, bookmarkFilter } = page.state
  const isSaved = scope === 'saved'
  const value = isSaved ? bookmarkFilter : searchValue
  const isLink = !isSaved && looksLikeLink(value)
  const action = isSaved ? null : actionOf(searchValue, isLink, research)
  return (
    <search>
      <form
        className="discover-search"
        onSubmit={(event) => {
          event.preventDefault()
          if (action && !action.disabled && !action.busy) action.run()
        }}
      >
        <Icon icon={Search} size={16} />
        <input
          type="text"
          value={value}
          autoComplete="off"
          spellCheck={false}
          aria-label={t(isSaved ? 'Merkliste durchsuchen' : 'Nische, Thema oder TikTok-Link')}
          placeholder={t(
            isSaved ? 'Gemerkte Slideshows durchsuchen …' : 'Nische, Thema oder TikTok-Link einfügen',
          )}
          // By a second Enter, the topic of before has taken the link's place.
          onKeyDown={(event) => {
            if (event.key === 'Enter' && (event.repeat || pressCount(event) > 1)) event.preventDefault()
          }}
          onFocus={research.enterField}
          onBlur={research.leaveField}
          onChange={({ target }) =>
            isSaved ? page.change({ bookmarkFilter: target.value }) : research.type(target.value)
          }
        />
        {isLink && (
          <span className="link-hint">
            <Icon icon={Link} size={14} />
            {t('Link erkannt')}
          </span>
        )}
        {action && !action.hidden && (
          <Button
            // "Stop" and "Search" take each other's place.
            key={action.press ? 'stop' : 'search'}
            type={action.press ? 'button' : 'submit'}
            look={action.look}
            icon={action.icon}
            busy={action.busy}
            disabled={action.disabled}
            onClick={(event) => (isUnseen() ? event.preventDefault() : action.press?.())}
          >
            {t(action.label)}
          </Button>
        )}
      </form>
    </search>
  )
}

interface FormAction extends Pick<ButtonProps, 'look' | 'icon' | 'busy' | 'disabled'> {
  /** The same stands beside the search's progress. */
  hidden?: boolean
  /** German. */
  label: string
  /** What Enter in the field does, and the button, too, unless it has something of its own to do. */
  run: () => void
  press?: () => void
}

function actionOf(text: string, isLink: boolean, research: Research): FormAction {
  const { submitting } = research.task
  if (research.isTopicActive && !research.wantsSwitch) {
    return {
      label: 'Stoppen',
      look: 'neutral',
      hidden: research.hasProgress,
      disabled: submitting,
      press: () => research.steer('cancel'),
      // Enter ends nothing: it leads to the search that runs, or says why a link has to wait.
      run: () => void research.start(text),
    }
  }
  if (research.isTopicActive) {
    return { label: 'Suchen', look: 'primary', disabled: submitting, run: () => void research.switchTo(text) }
  }
  return {
    label: isLink ? 'Link lesen' : 'Suchen',
    look: 'primary',
    busy: submitting,
    disabled: !text.trim(),
    run: () => void research.start(text),
  }
}
