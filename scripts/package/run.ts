import { fetchCodexRuntime } from './codex-runtime.ts'
import { packageApplication } from './package-application.ts'

const { RADAREZ_MEDIA_TOOLS: mediaTools, RADAREZ_UI_LOCALE: uiLocale } = process.env
if (!mediaTools) {
  console.warn(
    'RADAREZ_MEDIA_TOOLS names no folder with ffmpeg and ffprobe: videos of this Radarez need an installed one.',
  )
}
const folder = await packageApplication({
  outDir: 'dist/mac',
  codexRuntime: await fetchCodexRuntime(process.arch),
  mediaTools,
  uiLocale,
})
console.log(`\nRadarez.app lies in ${folder}`)
