/*
 * Draws the pieces with which an account list is built: a row with logo, name and status, and the
 * picker, menu, connect button and figures that fill its slots. Nothing here keeps state; the
 * owner passes in values and ready-made nodes, and choices go back through callbacks. The picker
 * and the menu render nothing when they have nothing to offer, so an owner may pass them without
 * checking first. Row and picker mark an account with the same initial.
 */
import './AccountRow.css'
import { Check, Ellipsis, Hand } from 'lucide'
import type { ComponentProps, JSX, ReactNode } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button, type ButtonProps } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { MenuButton } from '../../kit/menus.tsx'
import { radioGroupKeys } from '../../kit/radio-group-keys.ts'
import { Spinner } from '../../kit/Spinner.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { Tooltip } from '../../kit/Tooltip.tsx'
import type { StatusRecord } from '../../models/status/status-types.ts'

// Every channel looks the same wherever accounts are set up. Texts come translated.

interface AccountRowProps extends Omit<ComponentProps<'section'>, 'title'> {
  /**
   * Picks the logo and is also written to `data-platform` on the section.
   */
  platform: string
  name: string
  /** A handle or a channel's title; `sub` stands in its place while there is none. */
  account?: string | null
  sub?: string
  status?: StatusRecord | null
  statusTitle?: string
  /**
   * Lands inside a `<dl>`, so it should consist of `AccountStat` elements or other dt/dd groups.
   */
  stats?: ReactNode
  action?: ReactNode
  menu?: ReactNode
  picker?: ReactNode
}

/**
 * `rest` is spread first, so a caller may add attributes to the section but can't replace its
 * class, its label or `data-platform`. An empty `account` counts as none and lets `sub` show.
 */
export function AccountRow({
  platform,
  name,
  account,
  sub,
  status,
  statusTitle,
  stats,
  action,
  menu,
  picker,
  children,
  ...rest
}: AccountRowProps): JSX.Element {
  return (
    <section {...rest} className="account-row" aria-label={name} data-platform={platform}>
      <div className="account-row-line">
        <span className="account-row-mark">
          <ChannelLogo id={platform} />
        </span>
        <div className="account-row-names">
          <strong>{name}</strong>
          {account ? (
            <span className="account-row-account">
              <AccountInitial of={account} />
              <span>{account}</span>
            </span>
          ) : (
            <span className="account-row-sub">{sub}</span>
          )}
        </div>
        {stats && <dl className="account-row-stats">{stats}</dl>}
        <div className="account-row-end">
          <StatusChip status={status} size="sm" title={statusTitle} />
          {action}
          {menu}
        </div>
      </div>
      {picker}
      {children && <div className="account-row-more">{children}</div>}
    </section>
  )
}

function AccountInitial({ of }: { of: string }): JSX.Element {
  return (
    <span className="account-initial" aria-hidden="true">
      {accountInitial(of)}
    </span>
  )
}

export function accountInitial(account: string): string {
  const [first = '·'] = account.replace(/^@/, '').trim()
  return first.toUpperCase()
}

export interface AccountOption {
  id: string
  label: string
  hint?: string
  /** Seen while another one is in use, too: a post may wait for it. */
  needsYou?: boolean
}

/** Which of several accounts is in use; nothing to choose shows nothing. */
export function AccountPicker({
  label,
  value,
  options,
  onChange,
  disabled,
}: {
  label: string
  /**
   * Null, or an id that is not among the options, leaves every radio unchecked.
   */
  value: string | null | undefined
  options: readonly AccountOption[]
  /**
   * Called only with an id other than `value`; a click on the account in use does nothing.
   */
  onChange: (id: string) => void
  disabled?: boolean
}): JSX.Element | null {
  if (options.length < 2) return null
  return (
    <div className="account-picker" role="radiogroup" aria-label={label} onKeyDown={radioGroupKeys}>
      {options.map((option) => (
        <Tooltip key={option.id} label={option.hint}>
          <button
            type="button"
            role="radio"
            aria-checked={option.id === value}
            disabled={disabled}
            onClick={() => option.id !== value && onChange(option.id)}
          >
            <AccountInitial of={option.label} />
            {option.label}
            {option.needsYou && <Icon icon={Hand} size={14} className="account-needs-you" />}
            {option.id === value && <Icon icon={Check} size={14} />}
          </button>
        </Tooltip>
      ))}
    </div>
  )
}

/** Dividing lines stay only between items. */
function tidyMenu(items: readonly MenuItem[]): MenuItem[] {
  // Empty entries go first, because the next step looks at direct neighbours and a gap would hide
  // what a divider really stands beside.
  const entries = items.filter(Boolean)
  // A divider needs a real item before it and some entry after it. From ['-', a, '-', '-', b, '-']
  // the first has nothing before it, the fourth follows another divider and the last has nothing
  // after it, which leaves [a, '-', b].
  return entries.filter(
    (item, index) => item !== '-' || (entries[index - 1] && entries[index - 1] !== '-' && entries[index + 1]),
  )
}

export function AccountMenu({
  label,
  items,
  disabled,
  working = false,
}: {
  label: string
  items: readonly MenuItem[]
  disabled?: boolean
  /**
   * Only swaps the dots for a spinner; the menu can still be opened unless `disabled` is set as
   * well.
   */
  working?: boolean
}): JSX.Element | null {
  const { t } = useLocale()
  const shown = tidyMenu(items)
  // Dividers alone are no menu. The check stands below `useLocale` because hooks must run on each
  // render.
  if (!shown.some((item) => item !== '-')) return null
  return (
    <MenuButton items={shown} label={label} title={t('Weitere Aktionen')} disabled={disabled}>
      {working ? <Spinner size={16} /> : <Icon icon={Ellipsis} size={16} />}
    </MenuButton>
  )
}

/**
 * `rest` comes last, so a `size` or `busy` given by the caller wins over the values set here.
 */
export function AccountConnectButton({ working, ...rest }: ButtonProps & { working?: boolean }): JSX.Element {
  return <Button size="compact" busy={working} {...rest} />
}

/**
 * Needs a `<dl>` around it, which the row's `stats` slot provides.
 */
export function AccountStat({ label, children }: { label: string; children: ReactNode }): JSX.Element {
  return (
    <div className="account-stat">
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  )
}
