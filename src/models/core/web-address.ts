/** A parsed absolute address. */
export interface WebAddress {
  readonly href: string
  readonly protocol: string
  readonly origin: string
  readonly username: string
  readonly password: string
  readonly hostname: string
  readonly port: string
  readonly pathname: string
  readonly search: string
  readonly hash: string
}

// Node and browsers share this parser, but the type library of the bare language doesn't list it.
const { URL: AddressParser } = globalThis as unknown as { URL: new (address: string) => WebAddress }

/** The parts of an absolute address, or null for anything else. */
export function parseWebAddress(value: unknown): WebAddress | null {
  if (typeof value !== 'string') return null
  try {
    return new AddressParser(value)
  } catch {
    return null
  }
}
