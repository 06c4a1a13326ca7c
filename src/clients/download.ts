import { desktopBridge } from './desktop-bridge.ts'

/** Saves data as a file of the user's, through the browser's own download. */
export function downloadBlob(
  data: BlobPart | Blob,
  fileName: string,
  type = 'application/octet-stream',
  /** Only the desktop program asks where to, and knows how that ended. A browser shows its downloads itself. */
  onSaved = () => {},
): void {
  const blob = data instanceof Blob ? data : new Blob([data], { type })
  const link = document.createElement('a')
  const url = URL.createObjectURL(blob)
  link.href = url
  link.download = fileName
  const follow = desktopBridge()?.onDownloadEnded
  const end = follow?.((file) => {
    if (file.url !== url) return
    end?.()
    if (file.isSaved) onSaved()
  })
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), 10_000)
  if (!follow) onSaved()
}
