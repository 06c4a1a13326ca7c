/** For prompts that name a slideshow's topic: whoever has written quite another one over it keeps its name. */
export const EARLIER_TOPIC =
  'The topic is what was once asked for: where the slides are about something else, write about the slides alone.'
