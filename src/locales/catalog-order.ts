import accountSetup20261028 from './account-setup-20261028.en.ts'
import activityStatus from './activity-status.en.ts'
import agent20261023 from './agent-20261023.en.ts'
/**
 * Every English catalog. Where two hold the same German text, the later one counts.
 *
 * A new screen adds `<screen>.en.ts` and one line here. Nothing else ties texts to pages: a build finds out
 * which code says them and loads each page's English with the page.
 */
import assistantScreens from './assistant.en.ts'
import autopilot20261023 from './autopilot-20261023.en.ts'
import channels20261027 from './channels-20261027.en.ts'
import channelsWp520261027 from './channels-wp5-20261027.en.ts'
import completeUi from './complete-ui.en.ts'
import createScreens from './create.en.ts'
import createFlow20261027 from './create-flow-20261027.en.ts'
import creation from './creation.en.ts'
import creationPipeline from './creation-pipeline.en.ts'
import creatorData from './creator-data.en.ts'
import creatorSimple20261023 from './creator-simple-20261023.en.ts'
import discoverScreens from './discover.en.ts'
import discover20261023 from './discover-20261023.en.ts'
import discoverFix20261023 from './discover-fix-20261023.en.ts'
import editor from './editor.en.ts'
import editor20261025 from './editor-20261025.en.ts'
import core from './english.en.ts'
import englishAudit20261023 from './english-audit-20261023.en.ts'
import errors from './errors.en.ts'
import finalUi from './final-ui.en.ts'
import fixes20261025 from './fixes-20261025.en.ts'
import formatsRemix from './formats-remix.en.ts'
import frame from './frame.en.ts'
import general from './general.en.ts'
import help20261023 from './help-20261023.en.ts'
import nativePublisher from './native-publisher.en.ts'
import onboarding22 from './onboarding-2-2.en.ts'
import oneclick20261023 from './oneclick-20261023.en.ts'
import pinterestLogin20261023 from './pinterest-login-20261023.en.ts'
import planScreens from './plan.en.ts'
import publishPlan20261027 from './publish-plan-20261027.en.ts'
import publisher from './publisher.en.ts'
import publishingScreens from './publishing.en.ts'
import redesign20261027 from './redesign-20261027.en.ts'
import redesign20261027Editor from './redesign-20261027-editor.en.ts'
import redesign20261027Pages from './redesign-20261027-pages.en.ts'
import redesignStage3Editor from './redesign-stage3-editor.en.ts'
import redesignStage4Video from './redesign-stage4-video.en.ts'
import redesignStage5Ai from './redesign-stage5-ai.en.ts'
import redesignStage6Pages from './redesign-stage6-pages.en.ts'
import redesignStage7 from './redesign-stage7.en.ts'
import references from './references.en.ts'
import remainingUi from './remaining-ui.en.ts'
import remix20261023 from './remix-20261023.en.ts'
import remixSpeed20261023 from './remix-speed-20261023.en.ts'
import researchWorker from './research-worker.en.ts'
import resultsScreens from './results.en.ts'
import results20261023 from './results-20261023.en.ts'
import resultsV220261023 from './results-v2-20261023.en.ts'
import resultsV320261025 from './results-v3-20261025.en.ts'
import review20261023 from './review-20261023.en.ts'
import settingsScreens from './settings.en.ts'
import settingsFinal from './settings-final.en.ts'
import settingsPublishing from './settings-publishing.en.ts'
import speed20261028 from './speed-20261028.en.ts'
import statusUi from './status-ui.en.ts'
import store from './store.en.ts'
import streamline20261023 from './streamline-20261023.ts'
import studioScreens from './studio.en.ts'
import studioComplete from './studio-complete.ts'
import tiktokMusic20261023 from './tiktok-music-20261023.ts'
import tiktokStyles from './tiktok-styles.ts'
import uiFinish from './ui-finish.ts'
import uiRebuild from './ui-rebuild.ts'
import v25A from './v25-a.ts'
import v25Aa from './v25-aa.ts'
import v25Ab from './v25-ab.ts'
import v25Ac from './v25-ac.ts'
import v25B from './v25-b.ts'
import v25C from './v25-c.ts'
import v25D from './v25-d.ts'
import v25E from './v25-e.ts'
import v25F from './v25-f.ts'
import v25G from './v25-g.ts'
import v25H from './v25-h.ts'
import v25I from './v25-i.ts'
import v25J from './v25-j.ts'
import v25K from './v25-k.ts'
import v25O from './v25-o.ts'
import v25P from './v25-p.ts'
import v25Q from './v25-q.ts'
import v25R from './v25-r.ts'
import v25T from './v25-t.ts'
import v25Tutorial from './v25-tutorial.ts'
import v25V from './v25-v.ts'
import v25W from './v25-w.ts'
import v25X from './v25-x.ts'
import v25Z from './v25-z.ts'
import videoScreens from './video.en.ts'
import youtube from './youtube.en.ts'

export const catalogs: readonly Readonly<Record<string, string>>[] = [
  core,
  v25H,
  general,
  creation,
  settingsPublishing,
  studioComplete,
  remainingUi,
  completeUi,
  finalUi,
  statusUi,
  creatorData,
  errors,
  settingsFinal,
  onboarding22,
  activityStatus,
  formatsRemix,
  uiRebuild,
  uiFinish,
  tiktokStyles,
  v25G,
  v25A,
  v25D,
  v25E,
  v25C,
  v25F,
  v25B,
  v25I,
  v25J,
  v25K,
  v25O,
  v25Tutorial,
  v25P,
  v25R,
  v25Q,
  v25T,
  v25V,
  v25X,
  v25Ab,
  v25Aa,
  v25Z,
  v25Ac,
  review20261023,
  streamline20261023,
  results20261023,
  resultsV220261023,
  creatorSimple20261023,
  discoverFix20261023,
  help20261023,
  pinterestLogin20261023,
  discover20261023,
  agent20261023,
  autopilot20261023,
  oneclick20261023,
  tiktokMusic20261023,
  remixSpeed20261023,
  speed20261028,
  remix20261023,
  englishAudit20261023,
  fixes20261025,
  resultsV320261025,
  redesign20261027,
  redesign20261027Editor,
  redesign20261027Pages,
  channels20261027,
  channelsWp520261027,
  publishPlan20261027,
  accountSetup20261028,
  editor20261025,
  redesignStage3Editor,
  redesignStage4Video,
  redesignStage5Ai,
  createFlow20261027,
  redesignStage6Pages,
  redesignStage7,
  frame,
  nativePublisher,
  editor,
  publisher,
  creationPipeline,
  references,
  assistantScreens,
  studioScreens,
  createScreens,
  settingsScreens,
  publishingScreens,
  videoScreens,
  discoverScreens,
  researchWorker,
  resultsScreens,
  planScreens,
  store,
  youtube,
  v25W,
]

/** Every German text that has English, with its English. */
export const ENGLISH_CATALOG: Readonly<Record<string, string>> = Object.assign({}, ...catalogs)
