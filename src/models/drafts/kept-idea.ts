/** How an idea ends that was written along with the texts of a slideshow without AI pictures. Nobody awaits its picture. */
export const PLANNED_FOR = / Planned for: “(.*)”$/s
