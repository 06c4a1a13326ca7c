let loading: Promise<unknown> | null = null
let loaded = false

/** The English texts are a file of their own, loaded beside the first page and only for those who read English. */
export async function loadEnglish(): Promise<void> {
  loading ??= import('../locales/english-texts.ts')
  try {
    await loading
    loaded = true
  } catch (error) {
    loading = null
    throw error
  }
}

export function hasEnglish(): boolean {
  return loaded
}
