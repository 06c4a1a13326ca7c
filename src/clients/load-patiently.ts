const RETRY_MS = 2000
const MOST_REFUSALS = 8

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
      if (refusals === MOST_REFUSALS) throw error
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
  }
}
