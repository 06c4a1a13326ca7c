/*
 * Sets the timeline, the inspector and the export panel around one made-up video. The module
 * builds that video once from four slides, and the component then holds it in state. `setProject`
 * is the path for edits from the timeline, the export panels and the studio context, so a change
 * made in one shows in the others. Selection, inspector tab and playhead live beside it, while
 * callbacks that would need a player, a history or a running export do nothing.
 */
import { useState } from 'react'
import { ExportPanel, type ExportRun } from '../../features/video-studio/ExportPanel.tsx'
import { createPlayhead } from '../../features/video-studio/playhead.ts'
import { type Studio, StudioContext } from '../../features/video-studio/studio-context.ts'
import { type StudioSelection, selectedCaptionId } from '../../features/video-studio/studio-selection.ts'
import { TimelineView } from '../../features/video-studio/TimelineView.tsx'
import { type InspectorTab, VideoInspector } from '../../features/video-studio/VideoInspector.tsx'
import { drawnContentHash } from '../../models/drafts/drawn-content.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { captionsFromSlides } from '../../models/video/captions/caption-sources.ts'
import { projectFromSlides } from '../../models/video/project-reconcile.ts'
import { commit, shotLayout, type VideoProject } from '../../models/video/video-project.ts'
import { TRANSITION_IDS } from '../../models/video/video-transitions.ts'
import { DevPart } from './DevPart.tsx'
import { sampleDraft } from './sample-drafts.ts'

const nothing = () => {}
const titles = ['Five quiet habits', 'Cold water', 'Sleep before midnight', 'Save this for tomorrow']
/**
 * A sample draft repeats one slide three times, so only its first is kept. Four titles thus give
 * four slides, with the photos `core-01` to `core-04`.
 */
const slides = titles.flatMap((title, index) =>
  sampleDraft(title, `core-0${index + 1}`).slides.slice(0, 1),
) as Slide[]
const look = { slides, theme: 'paper', brand: '', image: '', language: 'en' }

function sampleVideo(): VideoProject {
  const made = projectFromSlides(slides)
  // Gives the shots different transitions by position, the first shot taking the first id. Shots
  // beyond the end of the list fall back to `cut`.
  const shots = made.shots.map((shot, index) => ({ ...shot, transition: TRANSITION_IDS[index] ?? 'cut' }))
  const voiceOver = {
    fileId: 'sample',
    name: 'morning-take-2.m4a',
    durationMs: 7000,
    offsetMs: 1500,
    media: null,
  }
  // Has to agree with the `bpm` below: 120 beats a minute are 60000 / 120 = 500 ms apart. The 40
  // markers run from 0 to 19500 ms.
  const markersMs = Array.from({ length: 40 }, (_, beat) => beat * 500)
  return commit(made, {
    shots,
    captions: { ...made.captions, enabled: true, source: 'slides', items: captionsFromSlides(made, slides) },
    audio: {
      ...made.audio,
      music: { trackId: 'sample', excerptStartMs: 0 },
      voiceOver,
      beats: { bpm: 120, sourceKey: 'sample:0', markersMs },
    },
  })
}

/**
 * Values swing between 30 and 90. At the 50 per second given to the timeline, 1000 of them cover
 * 20 seconds.
 */
const peaks = Array.from({ length: 1000 }, (_, index) => 30 + 60 * Math.abs(Math.sin(index / 12)))

const result = {
  id: 'sample',
  bytes: 13_800_000,
  durationMs: 24_000,
  srt: true,
  sha256: '',
  encoder: 'libx264',
}
/**
 * Shared by the component's first state and by both finished runs below. An edit replaces the
 * state but leaves this object as it was, so the panels can tell an exported project from a
 * changed one.
 */
const video = sampleVideo()
const finished = { ...result, loudness: { integrated: -14.1, truePeak: -1.3 } }
const runs: readonly [title: string, run: ExportRun][] = [
  ['Before an export', { phase: 'idle' }],
  ['Running', { phase: 'running', progress: { phase: 'render', completed: 1, total: 3 } }],
  [
    'Finished',
    { phase: 'done', result: finished, exported: { project: video, drawn: drawnContentHash(look) } },
  ],
  ['Finished, then changed', { phase: 'done', result: finished, exported: { project: video, drawn: '' } }],
  ['Failed', { phase: 'idle', problem: 'Verbindung zum lokalen Dienst unterbrochen.' }],
]

/** The panels of the video studio on a short video, and an export in every state. */
export function VideoSample() {
  const [project, setProject] = useState(video)
  // Passed as a function, so React calls it for the first render and keeps the result. Calling it
  // here would make a new playhead on each render.
  const [playhead] = useState(createPlayhead)
  const [selection, setSelection] = useState<StudioSelection>(null)
  const [tab, setTab] = useState<InspectorTab>('slide')
  const shots = shotLayout(project)
  // Null when nothing is selected or when the selection is of a kind without a shot. The inspector
  // then falls back to the first shot.
  const chosen = selection && 'shotId' in selection ? selection.shotId : null
  const studio: Studio = {
    project,
    slides,
    playhead,
    isVoiceMissing: false,
    language: 'en',
    change: setProject,
    gesture: undefined,
    preview: nothing,
    setLook: nothing,
  }
  return (
    <StudioContext value={studio}>
      <TimelineView
        project={project}
        slides={slides}
        thumbnails={new Map(slides.map(({ image }, index) => [index, image]))}
        playhead={playhead}
        isPlaying={false}
        onTogglePlay={nothing}
        onShuttle={nothing}
        onSeek={playhead.set}
        onChange={setProject}
        onUndo={nothing}
        onRedo={nothing}
        selection={selection}
        onSelect={setSelection}
        waveform={{ peaks, perSecond: 50 }}
        hasStaleCaptions={false}
        onRetime={nothing}
        musicTitle="Slow morning"
        onAddMusic={nothing}
        shortcutRequest={0}
      />
      <div className="dev-parts">
        <DevPart title="Inspector">
          <VideoInspector
            tab={tab}
            onTab={setTab}
            shot={shots.find(({ id }) => id === chosen) ?? shots[0]}
            captionId={selectedCaptionId(selection)}
            music={null}
          />
        </DevPart>
        {runs.map(([title, run]) => (
          <DevPart key={title} title={title}>
            <div className="dev-export">
              <ExportPanel
                run={run}
                project={project}
                look={look}
                isMusicReady
                onChange={setProject}
                onStart={nothing}
                onCancel={nothing}
                onLost={nothing}
              />
            </div>
          </DevPart>
        ))}
      </div>
    </StudioContext>
  )
}
