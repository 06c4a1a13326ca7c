import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright'
import { rolldown } from 'rolldown'
import type { PageProgram } from './page/program.ts'

let code: Promise<string> | undefined

async function bundle(): Promise<string> {
  const input = fileURLToPath(new URL('page/program.ts', import.meta.url))
  const program = await rolldown({ input, platform: 'browser' })
  const { output } = await program.generate({ format: 'iife' })
  await program.close()
  return output[0].code
}

/** Puts the crawler's eyes into the page, and into every document that it opens later. */
export async function addPageProgram(page: Page): Promise<void> {
  code ??= bundle()
  await page.addInitScript({ content: await code })
}

type Answer<Name extends keyof PageProgram> = Awaited<ReturnType<PageProgram[Name]>>

export async function ask<Name extends keyof PageProgram>(
  page: Page,
  name: Name,
  ...given: Parameters<PageProgram[Name]>
): Promise<Answer<Name>> {
  const answer = await page.evaluate(
    ([method, values]) => {
      const ask = window.crawler?.[method as keyof PageProgram] as (...all: unknown[]) => unknown
      return ask(...(values as unknown[]))
    },
    [name, given] as const,
  )
  return answer as Answer<Name>
}
