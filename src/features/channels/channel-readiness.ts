import { useEffect, useState } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { readYouTubeAccounts, youtubeAccountReady } from '../../clients/youtube-accounts-client.ts'
import { isVerifiedAccountStatus } from './account-status.ts'

/** Whether any account of the brand is known to be signed in. Nothing is checked for it, only looked up. */
export function useChannelReadiness(workspaceId = activeWorkspaceId()): boolean {
  const [social, setSocial] = useState(false)
  const [youtube, setYouTube] = useState(false)
  useEffect(() => {
    let current = true
    const desktop = desktopBridge()
    desktop?.getAccountPreflight?.({ workspaceId }).then(
      ({ profiles }) => current && setSocial(profiles.some(isVerifiedAccountStatus)),
      () => {},
    )
    readYouTubeAccounts({ workspaceId }).then(
      ({ accounts }) => current && setYouTube(accounts.some(youtubeAccountReady)),
      () => {},
    )
    const stop = desktop?.onAccountPreflight?.((snapshot) => {
      if (snapshot.workspaceId === workspaceId) setSocial(snapshot.profiles.some(isVerifiedAccountStatus))
    })
    return () => {
      current = false
      stop?.()
    }
  }, [workspaceId])
  return social || youtube
}
