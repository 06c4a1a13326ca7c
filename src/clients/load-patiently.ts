const RETRY_MS = 2000
const MOST_REFUSALS = 8
/** An event of the window: this page is older than its service, and lacks something for good. */
export const FILE_REPLACED = 'radarez:file-replaced'

const serviceAnswers = () =>
  fetch('/api/health').then(
    () => true,
    () => false,
  )

/**
 * Loads a file, also when the service comes back only later. React remembers a failure for good, and takes the whole
 * page down with it.
 */
export async function loadPatiently<File>(importFile: () => Promise<File>): Promise<File> {
  let refusals = 0
  while (true) {
    try {
      return await importFile()
    } catch (error) {
      // A file that an update has replaced never comes back.
      if (await serviceAnswers()) refusals++
      if (refusals === MOST_REFUSALS) {
        window.dispatchEvent(new Event(FILE_REPLACED))
        throw error
      }
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
  }
}
