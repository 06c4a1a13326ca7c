/** The planned storyboard on the screen, which saves itself. */
let shown: string | undefined

export function showStoryboard(id: string | undefined): void {
  shown = id
}

export const shownStoryboard = (): string | undefined => shown
