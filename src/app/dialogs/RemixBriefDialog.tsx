import { RemixDialog } from '../../screens/remix/RemixDialog.tsx'
import type { AppController, AppDialog } from '../controller/app-types.ts'

interface RemixBriefDialogProps {
  app: AppController
  dialog: Extract<AppDialog, { kind: 'remix-brief' }>
}

/** What an own version of a captured post is to be like. */
export function RemixBriefDialog({ app, dialog: { source } }: RemixBriefDialogProps) {
  const { closeDialog, startRemixBrief } = app.commands
  return (
    <RemixDialog
      key={source.id}
      source={source}
      onClose={closeDialog}
      onStart={(choice) => void startRemixBrief(source, choice)}
    />
  )
}
