import { useState, useSyncExternalStore } from 'react'
import { aiKeyStatus, useAiSetup } from '../../clients/ai-setup.ts'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { isWorkedOn, subscribePageWork } from '../../clients/page-work.ts'
import { useSettledValue } from '../../clients/use-settled-value.ts'
import {
  type CreateFormState,
  type CreateMode,
  collectionPhotoOrder,
  createFormState,
  photoSource,
  type SlidePhotoSource,
  slidePhotos,
} from '../../models/creator/create-form.ts'
import { CREATOR_FORMATS, creatorFormatParent } from '../../models/creator/creator-formats.ts'
import {
  CREATOR_MOODS,
  CREATOR_STYLES,
  creatorStyleHasNoImages,
  creatorStyleShownAs,
  normalizeCreatorOptions,
} from '../../models/creator/creator-looks.ts'
import {
  DEFAULT_PREVIEW_PHOTO,
  matchStylePreset,
  presetPhotoUrl,
  suggestStylePreset,
} from '../../models/creator/style-presets.ts'
import { templateReferenceTitle } from '../../models/drafts/template-reference.ts'
import { shownLanguageName } from '../../models/language/content-language.ts'
import { starterCatalog } from '../../models/starter/starter-gallery.ts'
import { NEW_COLLECTION } from '../collections/upload-photos.ts'
import { useCollections } from '../collections/use-collections.ts'
import type { StudioEditorProps } from '../frame/screen-props.ts'
import { useFormats } from '../templates/formats-client.ts'
import { usePresetFollowing } from './use-preset-following.ts'

function modeOf({ slides, source }: StudioEditorProps): CreateMode {
  if (slides.length > 0) return 'rewrite'
  return source ? 'source' : 'fresh'
}

/** Everything that the brief shows, from what the user has chosen so far. */
export function useBriefState(props: StudioEditorProps, opening: boolean) {
  const { topic, format, creatorOptions, brand, template, ai, generateImages, slides } = props
  const { t, locale } = useLocale()
  const [wantsVariants, setWantsVariants] = useState(false)
  const { formats } = useFormats()
  const { collections, reload: reloadCollections } = useCollections()
  const setup = useAiSetup()
  const onPhone = runsOnPhone()

  const mode = modeOf(props)
  const isFresh = mode === 'fresh'
  const templateMode = isFresh && template !== null
  const catalog = starterCatalog({ contentLanguage: brand.language || locale, uiLanguage: locale })
  const templateName = templateReferenceTitle(template, { formats: formats ?? [], catalog })
  const templateGone = templateMode && formats !== null && !templateName
  const ownFormat = formats?.find(({ id }) => template?.kind === 'format' && id === template.id)
  const templateCover =
    ownFormat?.preview.find(({ image }) => image)?.image ??
    catalog.find(({ id }) => template?.kind === 'starter' && id === template.id)?.cover ??
    ''

  const options = normalizeCreatorOptions(creatorOptions)
  const hasNoPhotos = !templateMode && creatorStyleHasNoImages(options.style)
  const photos = ((): SlidePhotoSource => {
    if (templateMode) return options.photos ? 'collection' : 'template'
    return isFresh && !hasNoPhotos ? photoSource(options, { ai, generateImages }) : 'text'
  })()
  const collection = collections?.find(({ id }) => id === options.photos?.collectionId)
  const awaitsPhotos = useSyncExternalStore(subscribePageWork, () =>
    [NEW_COLLECTION, options.photos?.collectionId].some(isWorkedOn),
  )
  const makesImages = isFresh && !templateMode && ai && photos === 'ai'
  const keyStatus = onPhone ? 'unknown' : aiKeyStatus(setup, { images: makesImages })
  const form: CreateFormState = createFormState({
    topic,
    slideCount: props.ideaSlideCount,
    ai,
    generateImages,
    keyStatus,
    variants: wantsVariants && !hasNoPhotos,
    cloud: onPhone,
    busy: props.studioBusy || props.imageGenerationBusy || opening,
    mode,
    photos,
    photoCount: collection?.items.length ?? 0,
    awaitsPhotos,
    template: templateMode,
    templateGone,
    style: options.style,
  })
  const canVary = form.canVary && !hasNoPhotos
  if (wantsVariants && !canVary) setWantsVariants(false)

  const settled = useSettledValue(topic)
  const hook = settled.split('\n')[0] ?? ''
  const suggestion = isFresh && !templateMode ? suggestStylePreset(settled) : null
  const current = matchStylePreset({ preset: options.preset, format, style: options.style })
  const following = usePresetFollowing({
    props,
    isFresh,
    options,
    choices: {
      format,
      style: options.style,
      mood: options.mood,
      photos,
      slideCount: form.slideCount,
      preset: options.preset,
    },
    suggestion,
  })

  const shownCount = isFresh ? form.slideCount : slides.length
  const collectionPhotos =
    photos === 'collection' && collection
      ? slidePhotos(collectionPhotoOrder(collection.items, collection.usage), form.slideCount)
      : []
  const formatLabel = t(
    CREATOR_FORMATS.find(({ value }) => value === creatorFormatParent(format))?.label ?? format,
  )
  const moodLabel = t(CREATOR_MOODS.find(({ id }) => id === options.mood)?.label ?? '')
  const photoLabel = {
    collection: collection?.name ?? t('Meine Sammlung'),
    ai: `${t('KI-Bilder')}, ${moodLabel}`,
    template: t('Fotos der Vorlage'),
    text: t('Nur Text'),
  }[photos]
  const lookLabel = t(
    CREATOR_STYLES.find(({ id }) => id === creatorStyleShownAs(options.style))?.label ?? 'Kontur',
  )
  const slidesLabel = t('{count} Slides', { count: shownCount })
  const ownPhoto = isFresh ? collectionPhotos[0] : slides[0]?.image
  const samplePhoto =
    photos === 'collection' || !isFresh
      ? (ownPhoto ?? '')
      : photos === 'ai'
        ? presetPhotoUrl(current.preset, { small: false }) || DEFAULT_PREVIEW_PHOTO
        : ''

  return {
    mode,
    isFresh,
    onPhone,
    form,
    canVary,
    wantsVariants,
    setWantsVariants,
    template: { isChosen: templateMode, isGone: templateGone, name: templateName, cover: templateCover },
    formats: formats ?? [],
    collections,
    reloadCollections,
    options,
    hasNoPhotos,
    photos,
    awaitsPhotos,
    collectionIsGone: isFresh && photos === 'collection' && collections !== null && !collection,
    collectionPhotos,
    makesImages,
    keyStatus,
    hook,
    suggestion,
    current,
    following,
    previewLanguage: brand.language === 'de' ? 'de' : 'en',
    shownCount,
    samplePhoto,
    /** The choices in one line, for the folded part. */
    summary: [
      ...(templateMode ? [] : [formatLabel, lookLabel]),
      // Of a finished slideshow, only the texts are written anew.
      isFresh && photoLabel,
      slidesLabel,
      wantsVariants && t('{count} Varianten', { count: form.series }),
      // AI writes the texts for a template, whatever was chosen before it.
      !ai && !templateMode && t('Ohne KI'),
    ]
      .filter(Boolean)
      .join(' · '),
    /** What becomes of them, beside the preview. */
    facts: [templateMode ? templateName : formatLabel, slidesLabel, shownLanguageName(brand.language, locale)]
      .filter(Boolean)
      .join(' · '),
  }
}

export type BriefState = ReturnType<typeof useBriefState>
