/** What TikTok's own statistics page lists. */
export interface StudioReading {
  href: string
  /** The account is signed out, or has to prove that a person is there. */
  login: boolean
  /** As the page's head says it. */
  total: number | null
  rows: StudioPageRow[]
}

export interface StudioPageRow {
  url: string
  caption: string
  /** "Oct 26, 8:59 AM" */
  publishedText: string | null
  views: number
  likes: number
  comments: number
}

/** Runs inside the page, so it needs nothing from outside itself. It looks, and touches nothing. */
function readStudioPage(): StudioReading {
  const maxRows = 300
  const factors: Record<string, number> = { K: 1e3, M: 1e6, B: 1e9 }
  const numberOf = (text: string): number | null => {
    const [, digits, unit = ''] = /^(\d+(?:\.\d+)?)\s*([KMB])?$/i.exec(text.trim().replaceAll(',', '')) ?? []
    return digits === undefined ? null : Math.round(Number(digits) * (factors[unit.toUpperCase()] ?? 1))
  }
  const isDate = (text: string) =>
    /^(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec) \d{1,2}(?:, \d{4})?(?:, \d{1,2}:\d{2}\s?[AP]M)?$/.test(
      text,
    )
  const isDuration = (text: string) => /^\d{1,2}:\d{2}(?::\d{2})?$/.test(text)
  /** Who may see a post. It stands in every row, and is longer than many captions. */
  const isAudience = (text: string) =>
    /^(?:everyone|public|friends|followers|private|only (?:me|you))$/i.test(text)
  const links = [...document.querySelectorAll<HTMLAnchorElement>('a[href]')].filter(({ href }) =>
    /\/(?:video|photo)\//.test(href),
  )

  /** The largest element that is about this post alone. */
  function rowAround(link: HTMLAnchorElement): Element {
    const others = links.filter(({ href }) => href !== link.href)
    let row: Element = link
    while (row.parentElement && row.parentElement !== document.body) {
      const { parentElement: parent } = row
      // Posts without a description have no link.
      const isTable = parent.matches('[data-tt*="PostTable_Container"]')
      if (isTable || others.some((other) => parent.contains(other))) break
      row = parent
    }
    return row
  }

  const textsIn = (element: Element) =>
    [element, ...element.querySelectorAll('*')]
      .filter(({ childElementCount }) => childElementCount === 0)
      .map(({ textContent }) => (textContent ?? '').trim())
      .filter(Boolean)
  const captionIn = (texts: readonly string[]) =>
    texts
      .filter((text) => !isDate(text) && !isDuration(text) && !isAudience(text) && numberOf(text) === null)
      .reduce((longest, text) => (text.length > longest.length ? text : longest), '')

  const rows: StudioPageRow[] = []
  const seen = new Set<string>()
  for (const link of links) {
    if (rows.length === maxRows || seen.has(link.href)) continue
    seen.add(link.href)
    const row = rowAround(link)
    const texts = textsIn(row)
    const [views, likes, comments] = texts
      .map(numberOf)
      .filter((number) => number !== null)
      .slice(-3)
    if (views === undefined || likes === undefined || comments === undefined) continue
    // TikTok has yet to publish it.
    if (views === 0 && row.querySelector('[data-icon="Alarm"]')) continue
    // Beside it may stand that the post is under review, or kept out of the feed.
    const caption = captionIn(textsIn(link)) || captionIn(texts)
    rows.push({
      url: link.href,
      caption: caption.slice(0, 300),
      publishedText: texts.find(isDate) ?? null,
      views,
      likes,
      comments,
    })
  }
  // biome-ignore lint/performance/useDomNodeTextContent: the text of scripts would count, too
  const [, total = ''] = /\bPosts\s*(\d[\d,.]*)/.exec(document.body.innerText) ?? []
  const isChecked = [
    ...document.querySelectorAll<HTMLElement>('[id*="captcha" i], [class*="captcha" i]'),
  ].some(({ offsetHeight }) => offsetHeight > 0)
  return {
    href: location.href,
    login:
      /\/login/.test(location.pathname) ||
      document.querySelector('input[type="password"]') !== null ||
      (rows.length === 0 && isChecked),
    total: numberOf(total),
    rows,
  }
}

export const STUDIO_READ_SOURCE = `(${readStudioPage})()`
