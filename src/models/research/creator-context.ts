/** A captured post beside its creator's other ones. */
export interface CreatorContext {
  handle: string
  followers: number | null
  /** Times what the creator usually reaches. */
  score: number | null
  /** Empty when there is a score. */
  reason: string
  median: number | null
  /** How many other posts the median is made of. */
  n: number
  views: number | null
  capturedAt: string | null
  /** Whether the post itself is among `posts`. */
  inSample: boolean
  /** In the order of the creator's profile. */
  posts: CreatorPost[]
}

export interface CreatorPost {
  id: string
  views: number | null
  /** Only `used` ones count towards the median. */
  state: 'self' | 'used' | 'pinned' | 'unknown' | 'young'
}
