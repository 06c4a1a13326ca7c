import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react'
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
import { whenIdle } from './when-idle.ts'

const RETRY_MS = 2000

interface LocaleContextValue {
  locale: Locale
  setLocale: (next: Locale | ((current: Locale) => Locale)) => void
  /**
   * A function of its own for each language. Components take `t` from here, never from the engine:
   * what they show is remembered until one of its inputs changes, and this is the input.
   */
  t: (german: string, values?: TextValues) => string
}

const LocaleContext = createContext<LocaleContextValue>({
  locale: 'en',
  setLocale: () => {},
  t: (german, values) => translate(getCurrentLocale(), german, values),
})

export function useLocale(): LocaleContextValue {
  return useContext(LocaleContext)
}

export function LocaleProvider({ children }: { children: ReactNode }) {
  const [locale, setState] = useState(getInitialLocale)
  const [englishReady, setEnglishReady] = useState(hasEnglish)
  /** Grows when texts arrive that were shown in German until then. */
  const [arrivals, setArrivals] = useState(0)
  const spoken = englishReady ? locale : 'de'
  // Before the children render: rules outside the components ask the engine for the language.
  setCurrentLocale(locale, spoken)

  useEffect(() => {
    document.documentElement.lang = locale
    desktopBridge()
      ?.setUILocale?.(locale)
      .catch(() => {})
  }, [locale])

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

  // biome-ignore lint/correctness/useExhaustiveDependencies: `arrivals` makes a new `t`, so that all texts are asked for anew
  const value = useMemo<LocaleContextValue>(
    () => ({
      locale,
      setLocale(next) {
        const chosen = typeof next === 'function' ? next(getCurrentLocale()) : next
        setCurrentLocale(chosen)
        setState(chosen)
        // Pages that were opened in German still lack theirs.
        if (chosen === 'en' && locale !== 'en') setEnglishReady(false)
        storeLocale(chosen)
      },
      t(german, values) {
        const text = translate(spoken, german, values)
        if (locale === 'en' && text === german) noteGerman(german)
        return isMac ? text : nameComputer(text, spoken)
      },
    }),
    [locale, spoken, arrivals],
  )
  return <LocaleContext value={value}>{children}</LocaleContext>
}

function storeLocale(locale: Locale): void {
  try {
    localStorage.setItem('radarez:locale', locale)
  } catch {
    // The choice then lasts until the page is closed.
  }
}
