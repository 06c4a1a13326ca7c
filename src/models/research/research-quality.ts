import {
  canonicalPostKey,
  compareCandidates,
  dedupeCandidates,
  isExcludedCreator,
  mergeCandidate,
  metric,
  normalizeHandle,
  parseMetric,
  postIdentity,
  rankKey,
} from './metrics.ts'
import {
  conceptQueries,
  diversifyCandidates,
  researchQueryPlan,
  roundRobinProfiles,
  topicQueries,
} from './query-plans.ts'
import {
  categoryIntent,
  classifyRelevance,
  evidenceText,
  tokenise,
  topicGroups,
  topicTerms,
} from './relevance.ts'

/** The rules by which worker, service and interface judge captured posts alike. */
export const VazuvedResearchQuality = Object.freeze({
  canonicalPostKey,
  categoryIntent,
  classifyRelevance,
  compareCandidates,
  conceptQueries,
  dedupeCandidates,
  diversifyCandidates,
  evidenceText,
  isExcludedCreator,
  mergeCandidate,
  metric,
  normalizeHandle,
  parseMetric,
  postIdentity,
  rankKey,
  researchQueryPlan,
  roundRobinProfiles,
  tokenise,
  topicGroups,
  topicQueries,
  topicTerms,
})

Object.assign(globalThis, { VazuvedResearchQuality })
