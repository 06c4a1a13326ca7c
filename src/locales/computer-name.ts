const named = /\b(your|this|that|the|a|deinem|deinen|dein|diesem|diesen|dem|den|der|am|im|vom|zum|beim) Mac(?=[\s.,:;!?)“"’']|$)/gi

/** The texts speak of a Mac, which the desktop program runs on. Where it is none, this says "your computer". */
export function nameComputer(text: string, locale: string): string {
  if (!/mac/i.test(text)) return text
  const isEnglish = locale === 'en'
  return text
    .replace(/\bMac[ -][Aa]pp\b/g, isEnglish ? 'desktop app' : 'Desktop-App')
    .replace(/\bmacOS(?= Keychain\b|-Schlüsselbund)/g, isEnglish ? 'system' : 'System')
    .replace(/\bfor Mac\b/g, 'for your computer')
    .replace(/\b(deines|dieses|des|eines) Macs\b/gi, '$1 Computers')
    .replace(named, isEnglish ? '$1 computer' : '$1 Computer')
}
