import { getFormattingLocale } from '../../locales/translate.ts'

/** When a post is to go out, written the same on every page: "Fri, Dec 25, 9:00". */
export function slotTime(at: string | Date, weekday: 'short' | 'long' = 'short'): string {
  const time = new Date(at)
  const day = time.toLocaleDateString(getFormattingLocale(), { weekday, day: 'numeric', month: 'short' })
  return `${day}, ${time.getHours()}:${String(time.getMinutes()).padStart(2, '0')}`
}
