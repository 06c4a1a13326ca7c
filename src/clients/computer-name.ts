import { runsInDesktop, runsOnPhone } from './desktop-bridge.ts'

// The texts speak of a Mac, which the desktop program runs on. A phone is served by one, too.
const isMac = runsInDesktop() || runsOnPhone() || /mac/i.test(navigator.platform)

const named =
  /\b(your|this|that|the|a|deinem|deinen|dein|diesem|diesen|dem|den|der|am|im|vom|zum|beim) Mac(?=[\s.,:;!?)“"’']|$)/gi

/** Says "your computer" where it is none. */
export function nameComputer(text: string, locale: string): string {
  if (isMac || !text.includes('Mac')) return text
  const isEnglish = locale === 'en'
  return text
    .replace(/\bMac[ -][Aa]pp\b/g, isEnglish ? 'desktop app' : 'Desktop-App')
    .replace(/\bfor Mac\b/g, 'for your computer')
    .replace(/\b(deines|dieses|des|eines) Macs\b/gi, '$1 Computers')
    .replace(named, isEnglish ? '$1 computer' : '$1 Computer')
}
