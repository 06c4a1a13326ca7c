import type { MessageBoxOptions } from 'electron'
import { checkForUpdates, type ReleaseAddresses, type UpdateResult } from './release-info.ts'
import { getLocale, t } from './ui-locale.ts'

interface UpdateCheckerOptions {
  version: string
  release: ReleaseAddresses
  fetchImpl?: typeof fetch
  /** Answers with the number of the chosen button. */
  showDialog(options: MessageBoxOptions): Promise<number>
  openExternal(address: string): Promise<void>
}

export interface UpdateChecker {
  run(options?: { showDialog?: boolean }): Promise<UpdateResult>
  openAvailable(): Promise<{ opened: true } | { opened: false; reason: 'no-verified-update' }>
}

export function createUpdateChecker(options: UpdateCheckerOptions): UpdateChecker {
  const { version, release, fetchImpl, openExternal } = options
  let last: UpdateResult | undefined

  async function openAvailable(): ReturnType<UpdateChecker['openAvailable']> {
    if (last?.status !== 'available') return { opened: false, reason: 'no-verified-update' }
    await openExternal(last.releaseUrl)
    return { opened: true }
  }

  return {
    openAvailable,
    async run({ showDialog = false } = {}) {
      const result = await checkForUpdates({
        manifestUrl: release.manifestUrl && inLanguage(release.manifestUrl),
        currentVersion: version,
        trustedOrigins: [release.websiteUrl],
        fetchImpl,
      })
      // A check that failed takes back no update that was found before.
      if (result.status !== 'error') last = result
      if (!showDialog) return result
      const button = await options.showDialog(describe(result))
      if (result.status === 'available' && button === 0) await openAvailable()
      return result
    },
  }
}

function inLanguage(manifestUrl: string): string {
  const address = new URL(manifestUrl)
  address.searchParams.set('lang', getLocale())
  return address.href
}

function describe(result: UpdateResult): MessageBoxOptions {
  const buttons = [t('Schließen')]
  if (result.status === 'available') buttons.unshift(t('Release öffnen'))
  return {
    type: result.status === 'error' ? 'warning' : 'info',
    title: t('Nach Updates suchen'),
    ...wording(result),
    buttons,
    defaultId: 0,
    cancelId: buttons.length - 1,
    noLink: true,
  }
}

function wording(result: UpdateResult): { message: string; detail: string } {
  switch (result.status) {
    case 'available':
      return {
        message: t('Ein Update ist verfügbar.'),
        detail: t('Version {version} ist verfügbar.', { version: result.latestVersion }),
      }
    case 'up-to-date':
      return {
        message: t('Radarez ist aktuell.'),
        detail: t('Du verwendest bereits die neueste konfigurierte Version ({version}).', {
          version: result.currentVersion,
        }),
      }
    case 'unconfigured': {
      const message = t('Update-Status nicht verfügbar')
      if (result.reason === 'manifest-unconfigured') {
        return {
          message,
          detail: t('Für diese Installation ist noch kein Release-Manifest konfiguriert.'),
        }
      }
      return { message, detail: result.message ?? t('Die erste öffentliche Version wird vorbereitet.') }
    }
    case 'error':
      return {
        message: t('Update-Status nicht verfügbar'),
        detail: t('Die Update-Informationen konnten nicht sicher gelesen werden.'),
      }
  }
}
