export interface WebAddress {
  readonly href: string
  readonly origin: string
  readonly protocol: string
  readonly username: string
  readonly password: string
  readonly host: string
  readonly hostname: string
  readonly port: string
  readonly pathname: string
  readonly search: string
  readonly hash: string
}

// Browsers and Node share this class, but neither's type library may be used in the models.
const { URL } = globalThis as unknown as { URL: new (address: string, base?: string) => WebAddress }

/** The parsed absolute address, or null. */
export function parseWebAddress(text: string): WebAddress | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}
