const quotationMarks = '["„“”\']+'
const outerQuotes = new RegExp(`^${quotationMarks}|${quotationMarks}$`, 'g')

/** A proposed text without the quotes around it and without hashtags. */
export function bareText(text: string): string {
  return text.replace(/#\S+/g, '').trim().replace(outerQuotes, '').trim()
}
