const HOLDING = ['preparing', 'scheduled', 'publishing', 'running', 'rendering', 'uploading', 'queued']

/** Whether a post in this state still needs its slideshow, which then can't go to the trash. */
export const holdsItsDraft = (status: unknown): boolean => HOLDING.includes(String(status))
