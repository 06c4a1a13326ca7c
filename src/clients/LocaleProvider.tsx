import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from 'react'
import { nameComputer } from '../locales/computer-name.ts'
import {
  getCurrentLocale,
  getInitialLocale,
  type Locale,
  setCurrentLocale,
  type TextValues,
  translate,
} from '../locales/translate.ts'
import { desktopBridge } from './desktop-bridge.ts'
import {
  germanSentenceShown,
  hasEnglish,
  loadEnglish,
  loadEnglishOfData,
  noteGerman,
} from './load-english.ts'
import { isMac } from './platform.ts'
import { userTimeZone } from './user-time-zone.ts'
import { whenIdle } from './when-idle.ts'

const RETRY_MS = 2000
/** No browser tells when its computer has come into another time zone, or a new day has begun. */
const LOOK_MS = 20_000
/** What "Today" depends on: a page may stay open for days. */
const today = () => `${userTimeZone()} ${new Date().toDateString()}`

interface LocaleContextValue {
  locale: Locale
  /** The language on its way: texts, dates and numbers change together, once its texts are there. */
  chosen: Locale
  setLocale: (next: Locale) => void
  /**
   * A function of its own for each language, time zone and day. Components take `t` from here, never from the engine:
   * what they show is remembered until one of its inputs changes, and this is the input.
   */
  t: (german: string, values?: TextValues) => string
}

const LocaleContext = createContext<LocaleContextValue>({
  locale: 'en',
  chosen: 'en',
  setLocale: () => {},
  t: (german, values) => translate(getCurrentLocale(), german, values),
})

export function useLocale(): LocaleContextValue {
  return useContext(LocaleContext)
}

export function LocaleProvider({ children }: { children: ReactNode }) {
  const [locale, setState] = useState(getInitialLocale)
  const [chosen, setChosen] = useState(locale)
  const [englishReady, setEnglishReady] = useState(hasEnglish)
  /** Grows when texts arrive that were shown in German until then. */
  const [arrivals, setArrivals] = useState(0)
  const [day, setDay] = useState(today)
  // Before the children render: rules outside the components ask the engine for the language.
  setCurrentLocale(locale)

  useEffect(() => {
    document.documentElement.lang = locale
    desktopBridge()
      ?.setUILocale?.(locale)
      .catch(() => {})
  }, [locale])

  useEffect(() => {
    const timer = setInterval(() => setDay(today()), LOOK_MS)
    return () => clearInterval(timer)
  }, [])

  useEffect(() => {
    if (chosen === locale) return
    let isOver = false
    const show = (isReady: boolean) => {
      if (isOver) return
      setEnglishReady(isReady)
      setState(chosen)
    }
    // Pages that were opened in German still lack theirs.
    if (chosen === 'en') {
      loadEnglish().then(
        () => show(true),
        () => show(false),
      )
    } else setState(chosen)
    return () => {
      isOver = true
    }
  }, [chosen, locale])

  useEffect(() => {
    if (locale !== 'en' || englishReady) return
    let isOver = false
    const load = () => {
      if (isOver) return
      loadEnglish().then(
        () => setEnglishReady(true),
        // While the service is away, the texts stay German.
        () => setTimeout(load, RETRY_MS),
      )
    }
    load()
    return () => {
      isOver = true
    }
  }, [locale, englishReady])

  useEffect(() => {
    if (locale !== 'en' || !englishReady) return
    let isLoading = false
    const load = () => {
      if (isLoading) return
      isLoading = true
      loadEnglishOfData().then(
        (wasMissed) => wasMissed && setArrivals((count) => count + 1),
        () => {},
      )
    }
    void germanSentenceShown.then(load)
    return whenIdle(load)
  }, [locale, englishReady])

  // biome-ignore lint/correctness/useExhaustiveDependencies: `arrivals` and `day` make a new `t`, so that all texts and times are asked for anew
  const t = useCallback<LocaleContextValue['t']>(
    (german, values) => {
      const spoken = englishReady ? locale : 'de'
      const text = translate(spoken, german, values)
      if (locale === 'en' && text === german) noteGerman(german)
      return isMac ? text : nameComputer(text, spoken)
    },
    [locale, englishReady, arrivals, day],
  )
  const setLocale = useCallback((next: Locale) => {
    setChosen(next)
    storeLocale(next)
  }, [])
  const value = useMemo(() => ({ locale, chosen, setLocale, t }), [locale, chosen, setLocale, t])
  return <LocaleContext value={value}>{children}</LocaleContext>
}

function storeLocale(locale: Locale): void {
  try {
    localStorage.setItem('radarez:locale', locale)
  } catch {
    // The choice then lasts until the page is closed.
  }
}
