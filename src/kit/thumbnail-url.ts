const PICTURE_PATH = /^(\/media\/[^/]+|\/publication-media\/[^/]+\/[^/]+|\/discover-slide\/\d+\/\d+)$/

/** The address of a smaller copy, or the address itself where the service keeps none. */
export function thumbnailUrl(address: string, width: number): string {
  if (width !== 360 && width !== 720) return address
  const origin = globalThis.location?.origin ?? 'http://127.0.0.1'
  if (!URL.canParse(address, origin)) return address
  const url = new URL(address, origin)
  if (url.origin !== origin || !PICTURE_PATH.test(url.pathname) || url.searchParams.has('w')) return address

  const [start, fragment] = address.split(/(?=#)/, 2) as [string, string?]
  return `${start}${start.includes('?') ? '&' : '?'}w=${width}${fragment ?? ''}`
}

export function thumbnailSrcSet(address: string): string | undefined {
  const small = thumbnailUrl(address, 360)
  return small === address ? undefined : `${small} 360w, ${thumbnailUrl(address, 720)} 720w`
}
