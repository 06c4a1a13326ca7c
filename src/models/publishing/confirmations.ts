/** What a person confirms with one of these exact words travels with the request as `confirm`. */
export const CONFIRMATIONS = Object.freeze({
  publish: 'XAEGTKV_HHSDAHNN_BAIU',
  resume: 'RESUME_UNSENT_CHANNELS',
  postedByHand: 'ALREADY_POSTED_MANUALLY',
  allDeleted: 'ALL_PLATFORM_POSTS_DELETED',
  republish: 'REPUBLISH_SELECTED_CHANNELS',
  recreateChannel: 'RECREATE_DELETED_CHANNEL_ONLY',
  startYoutube: 'START_YOUTUBE_ONLY',
  recreateYoutube: 'RECREATE_DELETED_YOUTUBE_ONLY',
  purge: 'PURGE_TRASHED_PUBLICATIONS',
  channelPostDeleted: 'POST_DELETED_ON_PLATFORM',
} as const)
