export interface ChatGPTQuickStatus {
  /** The program is there, or comes with the first sign-in. */
  available: boolean
  signedIn: boolean
  /** ChatGPT no longer accepts the sign-in that the program has. */
  lost?: boolean
  /** Of whoever is signed in. */
  plan?: string | null
}

/** What `/api/ai/chatgpt` answers. */
export interface ChatGPTStatus extends ChatGPTQuickStatus {
  method: 'chatgpt' | 'api-key' | null
  plan: string | null
  planLabel: string | null
  email: string | null
  source: 'override' | 'bundled' | null
  error: string | null
  home: 'app'
  login: ChatGPTLogin
  cached?: boolean
  unverified?: boolean
}

/** The program gives the free plan no tool for pictures. */
export function planDraws(plan: string | null | undefined): boolean {
  return plan !== 'free'
}

export interface ChatGPTLogin {
  status: 'idle' | 'starting' | 'waiting' | 'signed-in' | 'failed' | 'timeout' | 'cancelled'
  /** The sign-in page. */
  url: string | null
  /** What the user types there. */
  code: string | null
  mode: 'device' | 'browser' | null
  startedAt: string | null
  expiresAt: string | null
  /** How much of the program has been loaded, in percent; null when it is there. */
  progress: number | null
  error:
    | 'CHATGPT_LOGIN_TIMEOUT'
    | 'CHATGPT_LOGIN_FAILED'
    | 'CHATGPT_BINARY_MISSING'
    | 'CHATGPT_DOWNLOAD_FAILED'
    | 'CHATGPT_DISK_FULL'
    | null
}
