import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { AccountDialog } from './AccountDialog.tsx'
import { ConnectDialog } from './ConnectDialog.tsx'
import { DraftsDialog } from './DraftsDialog.tsx'
import { ImportDialog } from './ImportDialog.tsx'
import { PostDialog } from './PostDialog.tsx'
import { RemixBriefDialog } from './RemixBriefDialog.tsx'

/** The dialogs that commands open from any page, one at a time; loaded with the first of them. */
export default function AppDialogs({ app }: { app: AppController }) {
  const dialog = useAppState(app, (state) => state.dialog)
  switch (dialog.kind) {
    case 'connect':
      return <ConnectDialog app={app} pairing={dialog.pairing} />
    case 'import':
      return <ImportDialog app={app} text={dialog.text} />
    case 'drafts':
      return <DraftsDialog app={app} />
    case 'post':
      return <PostDialog app={app} dialog={dialog} />
    case 'account':
      return <AccountDialog app={app} dialog={dialog} />
    case 'remix-brief':
      return <RemixBriefDialog app={app} dialog={dialog} />
    case 'none':
      return null
    default:
      return dialog satisfies never
  }
}
