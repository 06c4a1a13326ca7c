// A German text stands in the code that shows it, so the table needn't carry it again: a number made from
// the text finds its English. That takes a quarter off what the interface loads first.

export type EnglishPack = {
  /** Rows with their German: those with placeholders, and any whose code is taken. */
  spelledOut: [german: string, english: string][]
  /** The codes of all other rows in rising order, each as its distance from the one before. */
  codeSteps: number[]
  english: string[]
}

export function textCode(german: string): number {
  let code = 0x811c9dc5
  for (let index = 0; index < german.length; index++) {
    code = Math.imul(code ^ german.charCodeAt(index), 0x01000193)
  }
  return code >>> 0
}

export function packEnglish(catalog: Readonly<Record<string, string>>): EnglishPack {
  const spelledOut: EnglishPack['spelledOut'] = []
  const byCode = new Map<number, string>()
  for (const [german, english] of Object.entries(catalog)) {
    const code = textCode(german)
    if (/\{\w+\}/.test(german) || byCode.has(code)) spelledOut.push([german, english])
    else byCode.set(code, english)
  }
  const codes = [...byCode.keys()].sort((a, b) => a - b)
  return {
    spelledOut,
    codeSteps: codes.map((code, index) => code - (codes[index - 1] ?? 0)),
    english: codes.map((code) => byCode.get(code) ?? ''),
  }
}
