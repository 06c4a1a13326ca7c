import { askOnce } from '../../clients/ask-once.ts'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { isAnswerWrittenOn } from '../../clients/draft-reads.ts'
import { mayAsk } from '../../clients/may-ask.ts'
import { wishFor } from '../../clients/page-wishes.ts'
import { activeWorkspaceId, lastingFetch } from '../../clients/workspace-scope.ts'
import { tellCutOff } from '../../kit/cut-off.ts'
import { closeDialogs } from '../../kit/modal-stack.ts'
import { isOccupied, mayLeadOn } from '../../kit/occupied.ts'
import type { AppSurface } from '../../models/assistant/assistant-surfaces.ts'
import { clipLine, describeSlide } from '../../models/assistant/describe-slide.ts'
import { AppError } from '../../models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../../models/core/json.ts'
import { foldText, oneLine, textForm } from '../../models/core/text.ts'
import {
  IDEA_MAX_LENGTH,
  TEMPLATE_SLIDE_LIMIT,
  validateIdea,
  wishedSlideCount,
} from '../../models/creator/creation-wishes.ts'
import { looksLikeLink } from '../../models/discover/post-link.ts'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { isStarterTemplate, starterCatalog } from '../../models/starter/starter-gallery.ts'
import { requestLinkResearch } from '../../screens/discover/link-research.ts'
import { changeDraft, isBriefStarted, savedTitle } from '../open-draft/open-draft.ts'
import type { AppController, AppState } from './app-types.ts'
import { draftBrand } from './brand-facts.ts'
import { leaveToService } from './creation-commands.ts'

const PAGES = ['workspace', 'discover', 'resources', 'library', 'plan', 'automations', 'results', 'settings']
const RECENT_DRAFTS = 8

/** What the assistant sees of the brand and the open draft, and what it can do in the interface. */
export function createAssistantTools(app: AppController): AppSurface {
  const { commands } = app

  async function draftFromTemplate(
    template: TemplateReference,
    topic: string,
    slideCount: unknown,
  ): Promise<Draft> {
    const { draft } = await askOnce<{ draft?: Draft }>(
      'templates/apply',
      {
        template,
        topic,
        language: newLanguage(app.get()),
        slideCount: wishedSlideCount(slideCount, TEMPLATE_SLIDE_LIMIT),
        images: 'starter',
      },
      { workspaceId: app.workspace.id, fetchImpl: lastingFetch, isUsed: isAnswerWrittenOn },
    )
    if (!draft) throw new AppError('Die Slideshow wurde nicht erstellt.')
    return draft
  }

  /** Its person may have opened a dialog, or gone on to write, since the assistant was asked. */
  async function leaveDialogs(): Promise<void> {
    if ((await mayLeadOn()) && (await closeDialogs())) return
    throw new AppError('Schließe zuerst den offenen Dialog.', { details: { recovery: 'retry' } })
  }

  async function readLink(link: string): Promise<{ keyword: string }> {
    const answer = await requestLinkResearch(link)
    const shown = answer.value ?? answer.inTheWay
    if (shown) {
      wishFor('discover', { follow: textForm(shown.job?.id), postId: textForm(shown.postId) })
      commands.changePage('discover')
    }
    if (!answer.value) throw new AppError(answer.error)
    desktopBridge()
      ?.runPendingResearch?.()
      .catch(() => {})
    return { keyword: link }
  }

  return {
    snapshot: () => snapshot(app),

    async navigate(target) {
      const page = String(target)
      if (!PAGES.includes(page)) throw new AppError('Diese Seite gibt es nicht.')
      await leaveDialogs()
      commands.changePage(page)
      return { page }
    },

    async createSlideshow({ idea: wish, templateId, slideCount }) {
      const topic = clipLine(wish, IDEA_MAX_LENGTH)
      if (!validateIdea(topic).ok) throw new AppError('Beschreib die Idee in ein paar Worten.')
      if (oneLine(wish).length > IDEA_MAX_LENGTH) tellCutOff(IDEA_MAX_LENGTH)
      const template = templateOf(clipLine(templateId, 80))
      // From a phone, the idea is sent to the computer with all that was chosen for it.
      if (!template || !mayAsk('templates/apply')) {
        await leaveDialogs()
        const idea = begunIdea(app)
        // A word on the same idea keeps all that was chosen for it.
        const isSame = clipLine(idea, IDEA_MAX_LENGTH) === topic
        await commands.createPost(isSame ? idea : topic)
        changeDraft(app, app.get().draft.editor, {
          ...(template && { template, briefTouched: true }),
          ...(Number(slideCount) && { ideaSlideCount: wishedSlideCount(slideCount) }),
        })
        return { opened: 'creator', before: isSame ? '' : idea }
      }
      const before = app.get()
      const draft = await draftFromTemplate(template, topic, slideCount)
      commands.placeDrafts([draft])
      // It would begin the next new slideshow, too.
      leaveToService(app, { idea: topic, language: draft.language })
      // Whoever has turned to something else meanwhile is not called back from it.
      const { page, draft: open } = app.get()
      const isStillThere =
        page === before.page && open.editor === before.draft.editor && open.topic === before.draft.topic
      if (!isStillThere || isOccupied() || activeWorkspaceId() !== app.workspace.id) {
        // The chat may be closed by then.
        commands.notifySaved(draft)
        return { savedId: draft.id }
      }
      await commands.openDraft(draft)
      return { draftId: draft.id }
    },

    isAnother(named) {
      const { draft, brandState } = app.get()
      if (draft.slides.length === 0) return false
      const said = foldText(clipLine(named, 90))
      const open = { id: draft.editor.draftId, title: savedTitle(draft), slides: draft.slides }
      /** Its first one that is meant, the open one before all others. */
      const meantBy = (isName: (name: string) => boolean) =>
        [open, ...(brandState?.drafts ?? [])].find(
          ({ id, ...names }) => id === named || Object.values(namesOf(names)).map(foldText).some(isName),
        )
      const isHalf = (name: string) => said.length > 3 && name.includes(said)
      return (meantBy((name) => name === said) ?? meantBy(isHalf) ?? open).id !== open.id
    },

    async openPublish() {
      const draft = app.get().draft.stored
      if (!draft) throw new AppError('Öffne zuerst eine Slideshow.')
      await leaveDialogs()
      await commands.openDraft(draft, { publish: true })
      return { draftId: draft.id }
    },

    async discover(query) {
      const keyword = clipLine(query, 200)
      if (!keyword) throw new AppError('Wonach soll ich suchen?')
      await leaveDialogs()
      if (looksLikeLink(keyword)) return readLink(textForm(query).trim())
      app.update({ keyword })
      commands.changePage('discover')
      await commands.startDiscovery(keyword)
      return { keyword }
    },

    reload: () => commands.refresh(),
    save: () => app.autosaver.flush(),
    // What the brand was opened with may have been removed since.
    logo: () => textForm(app.get().brandForm?.logo),
    async makeMore(origin) {
      await leaveDialogs()
      const before = begunIdea(app)
      await commands.makeMore(origin)
      return begunIdea(app) === before ? '' : before
    },
    async discoverWinner(result) {
      await leaveDialogs()
      return commands.discoverLikeWinner(result)
    },
  }
}

function templateOf(id: string): TemplateReference | null {
  if (id.startsWith('sf-')) return { kind: 'format', id }
  return isStarterTemplate(id) ? { kind: 'starter', id } : null
}

/** What pages call a slideshow, and what its first slide says. People go by either. */
function namesOf({ title, firstTitle, slides }: JsonRecord): { name: string; title: string } {
  const name = clipLine(draftDisplayTitle({ title, firstTitle, slides }), 90)
  return { name, title: clipLine(firstTitle ?? plainText(recordsOf(slides)[0]?.title), 90) || name }
}

/** What a new slideshow is written in. The one that happens to be open may have another language than its brand. */
function newLanguage(state: AppState): string {
  const { language, brandLanguage } = draftBrand(state)
  return state.draft.slides.length > 0 ? brandLanguage : language
}

/** What was typed for a new slideshow that is not begun yet. */
function begunIdea(app: AppController): string {
  const { draft } = app.get()
  return isBriefStarted(draft) ? draft.topic.trim() : ''
}

function snapshot(app: AppController): JsonRecord {
  const state = app.get()
  const { brandState, page, draft } = state
  const workspace = { ...app.workspace, ...brandState?.workspace }
  const { channels } = workspace
  const brand = draftBrand(state)
  const language = newLanguage(state)
  return {
    page,
    workspaceId: workspace.id,
    brand: {
      name: clipLine(brand.brand || workspace.brand || workspace.name, 100),
      benefit: clipLine(brand.benefit || workspace.benefit, 1000),
      website: clipLine(workspace.website, 120),
      language,
      topics: workspace.topics ?? [],
      cta: clipLine(workspace.cta, 100),
      hasLogo: Boolean(brand.logo),
      // Whose accounts these are stays between their owner and the platforms.
      channels: {
        tiktok: Boolean(channels?.tiktok),
        instagram: Boolean(channels?.instagram),
        youtube: Boolean(channels?.youtube),
      },
    },
    draft:
      page === 'studio' && draft.slides.length > 0
        ? {
            id: draft.draftId,
            name: namesOf({ title: savedTitle(draft), slides: draft.slides }).name,
            title: clipLine(plainText(draft.slides[0]?.title), 120),
            language: brand.language,
            // Whoever has a word changed in it gets all of it back, with its line breaks.
            caption: draft.caption,
            slides: draft.slides.map(describeSlide),
          }
        : null,
    ...(page === 'studio' && begunIdea(app) && { idea: begunIdea(app) }),
    recentDrafts: (brandState?.drafts ?? [])
      .filter(({ trashedAt }) => !trashedAt)
      .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
      .slice(0, RECENT_DRAFTS)
      .map((card) => ({ id: card.id, ...namesOf({ ...card }) })),
    templates: starterCatalog({ contentLanguage: language === 'de' ? 'de' : 'en' }).map(
      ({ id, title, format, niche, slideCount: slides }) => ({ id, title, format, niche, slides }),
    ),
  }
}
