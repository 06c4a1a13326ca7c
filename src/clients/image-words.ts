/*
 * Finds out how many words the pictures of a slideshow already carry and hands the counts to React
 * components. The hook reduces the slides to a list of addresses, returns the counts known so far
 * and asks for missing ones in an effect. Counts, requests under way and the service's absence are
 * kept per page, so components share them.
 */
import { useEffect, useState } from 'react'
import { isRecord, listOf, recordOf } from '../models/core/json.ts'
import { localImage } from '../models/drafts/source-snapshot.ts'
import { mayAsk } from './may-ask.ts'
import { workspaceFetch } from './workspace-scope.ts'

/** Words that a slide's picture already carries, by image address. */
export type ImageWordCounts = Record<string, number>

const maxPerRequest = 35

// These live as long as the page: a picture never changes its words.
const known = new Map<string, number>()
const measuring = new Set<string>()
/**
 * Set only by an answer with `available: false`; a failed request leaves later calls free to try
 * again.
 */
let isUnavailable = false

/** The local background pictures of the slides, each once. */
export function slideImageUrls(slides: unknown, deckImage: unknown = ''): string[] {
  const addresses = listOf(slides).map((slide) => {
    const { image, design } = recordOf(slide)
    return localImage(design ? image : image || deckImage)
  })
  // The first occurrence decides the order, so the same slides give the same key in the hook.
  return [...new Set(addresses.filter(Boolean))]
}

/** Asks for the counts that are missing; true when there are new ones. Never fails. */
export async function measureImageWords(
  addresses: readonly string[],
  request: typeof workspaceFetch = workspaceFetch,
): Promise<boolean> {
  const media = addresses
    .filter((address) => !known.has(address) && !measuring.has(address))
    .slice(0, maxPerRequest)
  if (media.length === 0 || isUnavailable || !mayAsk('on-device/slide-text')) return false
  for (const address of media) measuring.add(address)
  try {
    const response = await request('/api/on-device/slide-text', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ media }),
    })
    const answer: unknown = await response.json().catch(() => ({}))
    if (!response.ok || !isRecord(answer)) return false
    if (answer.available === false) {
      isUnavailable = true
      return false
    }
    for (const slide of listOf(answer.slides)) {
      // A picture that failed stays unknown and can be asked about again, while one measured
      // without a number counts as 0.
      if (!isRecord(slide) || slide.ok !== true) continue
      known.set(String(slide.media), typeof slide.overlayWords === 'number' ? slide.overlayWords : 0)
    }
    return true
  } catch {
    return false
  } finally {
    // Also after a failure, or these addresses would be filtered out of each later call.
    for (const address of media) measuring.delete(address)
  }
}

/** Null while no count is known. */
export function useImageWordCounts(slides: unknown, deckImage: unknown = ''): ImageWordCounts | null {
  // A string compares by value, so a new array with the same pictures doesn't run the effect
  // again.
  const key = slideImageUrls(slides, deckImage).join('|')
  const [counts, setCounts] = useState(() => knownCounts(key))

  useEffect(() => {
    let isCurrent = true
    setCounts(knownCounts(key))
    measureImageWords(addressesOf(key)).then((learned) => {
      if (learned && isCurrent) setCounts(knownCounts(key))
    })
    return () => {
      isCurrent = false
    }
  }, [key])

  return counts
}

function addressesOf(key: string): string[] {
  // Splitting an empty key would give one empty address instead of none.
  return key ? key.split('|') : []
}

function knownCounts(key: string): ImageWordCounts | null {
  const counts = addressesOf(key).flatMap((address) => {
    const words = known.get(address)
    return words === undefined ? [] : [[address, words] as const]
  })
  return counts.length > 0 ? Object.fromEntries(counts) : null
}
