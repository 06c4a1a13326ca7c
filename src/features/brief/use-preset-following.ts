import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { activeWorkspaceId, scopedStorage } from '../../clients/workspace-scope.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import {
  clampSlideCount,
  DEFAULT_CREATOR_FORMAT,
  wishedSlideCount,
} from '../../models/creator/creation-wishes.ts'
import type { CreatorOptions } from '../../models/creator/creator-looks.ts'
import {
  DEFAULT_STYLE_PRESET,
  type PresetSuggestion,
  presetCreateOptions,
  type StylePreset,
} from '../../models/creator/style-presets.ts'
import type { CreateBriefProps } from '../frame/screen-props.ts'

const PAUSE_MS = 900
const PHOTOS_TOAST = 'photos-of-the-look'

/** The idea that was begun as the brief showed it. Whoever comes back to it finds the same choices, also after a reload. */
const BEGUN = 'radarez:begun-idea'
const device = () => scopedStorage(sessionStorage, activeWorkspaceId())

interface Choices {
  format: string
  style: string
  mood: string
  photos: string
  slideCount: number
  preset: string | undefined
}

/** Tells whether anything was changed by hand since. */
const signatureOf = ({ format, style, mood, photos, slideCount, preset = '' }: Choices): string =>
  [format, style, mood, photos, slideCount, preset].join('|')

/** Also when somebody comes back to a brief that was left. */
function isUntouched(
  { format, ideaSlideCount, generateImages }: CreateBriefProps,
  { preset, style, mood, photos }: CreatorOptions,
): boolean {
  return (
    ideaSlideCount === wishedSlideCount(undefined) &&
    (!preset || preset === DEFAULT_STYLE_PRESET) &&
    format === DEFAULT_CREATOR_FORMAT &&
    style === 'ugc' &&
    mood === 'natural' &&
    !photos &&
    // Whoever wants texts alone pays for no pictures.
    generateImages
  )
}

interface FollowingOptions {
  props: CreateBriefProps
  isFresh: boolean
  options: CreatorOptions
  choices: Choices
  suggestion: PresetSuggestion | null
}

/** Applies style presets: those picked, and while nothing was changed by hand also those that the idea suggests. */
export function usePresetFollowing({ props, isFresh, options, choices, suggestion }: FollowingOptions) {
  const { template, ai } = props
  const signature = signatureOf(choices)
  const [followed, setFollowed] = useState(() =>
    isFresh && !template && isUntouched(props, options) ? signature : '',
  )
  const lastSuggestion = useRef('')
  const isFollowing = isFresh && !template && followed === signature
  const suggested = suggestion ? `${suggestion.preset.id}|${suggestion.format ?? ''}` : ''

  function apply(preset: StylePreset, wantedFormat: string | null, automatic: boolean): void {
    const next = presetCreateOptions(preset, { format: wantedFormat })
    if (!next) return
    if (template) props.setTemplate(null)
    props.setFormat(next.format)
    const slideCount = clampSlideCount(next.slideCount, ai)
    if (isFresh) props.setIdeaSlideCount(slideCount)
    props.setCreatorOptions(({ photos: _, ...current }) => ({
      ...current,
      style: next.style,
      mood: next.mood,
      preset: next.preset,
    }))
    if (!automatic && !ai) props.setAi(true)
    // A note shows none, and decides against none for the look that may follow it.
    if (next.photos !== 'text') props.setGenerateImages(true)
    const photos = next.photos === 'text' || !ai ? 'text' : 'ai'
    setFollowed(automatic ? signatureOf({ ...next, photos, slideCount }) : '')
  }

  const follow = useEffectEvent(() => {
    if (!suggestion || props.topic === device().getItem(BEGUN)) return
    lastSuggestion.current = suggested
    apply(suggestion.preset, suggestion.format, true)
  })
  useEffect(() => {
    if (!isFollowing || !suggested || suggested === lastSuggestion.current) return
    const timer = setTimeout(follow, PAUSE_MS)
    return () => clearTimeout(timer)
  }, [isFollowing, suggested])

  useEffect(() => () => closeToast(PHOTOS_TOAST), [])

  return {
    pick(preset: StylePreset, wantedFormat: string | null = null) {
      apply(preset, wantedFormat, false)
      const { photos } = options
      if (!photos) return
      // Whoever only wants another look would pay for pictures in place of their own.
      const keepPhotos = () => {
        props.setGenerateImages(false)
        // As many slides as there were for them.
        props.setIdeaSlideCount(choices.slideCount)
        props.setCreatorOptions((current) => ({ ...current, photos }))
      }
      showToast({
        id: PHOTOS_TOAST,
        message: 'Mit dem neuen Stil sind deine Fotos abgewählt.',
        duration: 20_000,
        action: { label: 'Fotos behalten', onClick: keepPhotos },
      })
    },
    stopFollowing: () => setFollowed(''),
    keepForIdea() {
      try {
        device().setItem(BEGUN, props.topic)
      } catch {
        // Then the idea may choose once more.
      }
    },
  }
}
