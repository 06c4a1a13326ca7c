// What a paired phone reaches. Its door refuses everything else, and screens don't offer it there (`mayAsk`).
// Keys, sign-ins, pairing, research, the hand-over to the native publisher, deleting for good, import and export stay
// on the computer, and so does letting something begin to post unasked. What was agreed to there, phones may pause and
// resume.
//
// `:id` stands for one name, `:run` for an automation's run, `:track` for the name of a music title, `:file` for a path
// below a folder.

const reads = `
  / /manifest.webmanifest /favicon.ico /apple-touch-icon.png
  /assets/:file /brand/:file /fonts/:file /ui/:file /onboarding/:file /media/:file /publication-media/:file /discover-slide/:file

  /api/health /api/state /api/events /api/activity /api/drafts /api/drafts/:id /api/drafts/:id/slide /api/drafts/:id/publish-copy /api/posts /api/posts/:id /api/posts/:id/breakdown /api/workspaces
  /api/storyboards/:id
  /api/publications /api/stickers /api/performance /api/connections /api/autopilot /api/ai/providers
  /api/public-adapt /api/public-research /api/research/searches /api/research/creator
  /api/youtube-music /api/youtube-music/:track/audio /api/youtube-publications /api/youtube-accounts
  /api/studio/social-copy /api/studio/ideas /api/waiting-ideas
  /api/results /api/results/breakouts /api/results/thumbnail
  /api/automations /api/automations/approvals /api/automations/channels /api/schedule /api/schedule/next-slot
  /api/formats /api/collections
  /api/publish-preferences /api/channels /api/api-channels /api/channel-posts /api/channel-posts/metrics
`

const writes = `
  /api/drafts /api/drafts/trash /api/drafts/archive /api/drafts/translate /api/drafts/:id/publish-copy /api/vault
  /api/settings /api/workspaces /api/brand/analyze /api/waiting-ideas
  /api/public-adapt /api/public-research /api/research/link /api/jobs /api/jobs/:id/cancel
  /api/posts/:id /api/posts/:id/download /api/posts/:id/analyze /api/discover/concept-labels
  /api/studio/generate /api/studio/social-copy /api/studio/ideas /api/studio/text-assist /api/studio/hooks
  /api/agent/turn /api/agent/rewrite /api/agent/slide-image
  /api/storyboards /api/storyboards/:id /api/storyboards/:id/card /api/storyboards/:id/approve
  /api/storyboards/:id/discard
  /api/remix/image /api/remix/rewrite /api/remix/variant /api/image-limit/fill
  /api/stickers /api/stickers/cutout /api/starter-templates/use
  /api/publications /api/publications/trash /api/publish-preferences
  /api/publications/:id/republish /api/publications/:id/desktop-resume /api/publications/:id/youtube-start
  /api/publications/:id/youtube-recreate /api/publications/:id/channel-recreate /api/publications/:id/short-look
  /api/publications/:id/auto-confirm /api/publications/:id/cancel
  /api/schedule/rhythm /api/schedule/jobs /api/schedule/jobs/:id/reschedule /api/schedule/jobs/:id/cancel
  /api/schedule/jobs/:id/confirm
  /api/youtube-music/recommend /api/results/sync /api/results/refresh
  /api/automations /api/automations/:id/update /api/automations/:id/pause /api/automations/:id/resume
  /api/automations/:id/run /api/automations/:id/delete /api/automations/:id/autopilot /api/automations/runs/:run/retry
  /api/activity/stop /api/requests/stop /api/client-errors
`

const placeholders: Readonly<Record<string, string>> = {
  ':id': '[\\w-]+',
  ':run': '[\\w:%-]+',
  ':track': '[a-z0-9-]+',
  ':file': '[\\w./-]+',
}

const safeReads = compile(reads)
const safeWrites = compile(writes)

function compile(paths: string): RegExp {
  const patterns = paths
    .trim()
    .split(/\s+/)
    .map((path) => path.replaceAll('.', '\\.').replace(/:[a-z]+/, (name) => placeholders[name] ?? name))
  return new RegExp(`^(?:${patterns.join('|')})$`)
}

/** `path` must be the very path that is forwarded, with its dot segments resolved. */
export function isAllowedForPhones(method: string | undefined, path: string): boolean {
  if (method === 'GET' || method === 'HEAD') return safeReads.test(path)
  return method === 'POST' && safeWrites.test(path)
}
