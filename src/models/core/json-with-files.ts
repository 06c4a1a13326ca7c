// A request that holds files: its JSON, a line break, and the files as they are. As text within the JSON, both sides
// copy each one several times, which takes a second for a post.

/** It begins like JSON's own type, and so passes the same doors. */
export const JSON_WITH_FILES = 'application/json+files'

/** Stands for a file in the JSON: where it begins and ends among all of them. */
export interface FilePlace {
  file: readonly [from: number, to: number]
}
