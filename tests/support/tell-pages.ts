import { afterEach } from 'vitest'
import { openProfiles } from './open-page.ts'

// What failed on another computer can't be looked at: its pages say what they showed.
afterEach(async ({ task }) => {
  const error = task.result?.state === 'fail' && task.result.errors?.at(-1)
  if (!error) return
  const pages = (await openProfiles()).flatMap((profile) => profile.pages())
  for (const page of pages) {
    const { host, pathname, hash } = new URL(page.url())
    const words = await page.locator('body').innerText({ timeout: 2000 }).catch(String)
    error.message += `\n${host}${pathname}${hash}: ${words.replace(/\s+/g, ' ').slice(-1500)}`
  }
})
