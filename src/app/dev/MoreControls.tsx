/*
 * Shows further sizes, variants and edge cases of the kit controls, each in a titled DevPart.
 * Fixed samples are written straight into MoreControls, while those that react to input are
 * components of their own with local state, so a change redraws only that sample. Option lists are
 * built from plain names through one helper. Drafts, statuses and growth figures are made up in
 * the code, and the choices made here are saved nowhere.
 */
import { ArrowRight, Bookmark, ChevronDown, Ellipsis, Plus, RefreshCw, Sparkles } from 'lucide'
import { useState } from 'react'
import { Sparkline } from '../../features/results/Sparkline.tsx'
import { Button } from '../../kit/Button.tsx'
import { BrandAvatar, ChannelLogo } from '../../kit/brand-marks.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Fold } from '../../kit/Fold.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import { PictureChoice, PictureChoices } from '../../kit/PictureChoice.tsx'
import { PillChecks, Pills } from '../../kit/Pills.tsx'
import { PinImage } from '../../kit/PinImage.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { Select } from '../../kit/Select.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { StatusProgress } from '../../kit/status/StatusProgress.tsx'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import { LinkButton, OutsideLink } from '../../kit/TextLink.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { makeStatus } from '../../models/status/status.ts'
import { DevPart } from './DevPart.tsx'
import { sampleDraft } from './sample-drafts.ts'

/**
 * Each name is an option's value as well as its text, so ManyChoices has to start with one of
 * them, spelled the same: 'List' here, 'All' for the topics.
 */
const structures = ['Matches your topic', 'List', 'Steps', 'Story', 'Before/after', 'Myth vs. fact', 'Quotes']
const topics = ['All', 'Mindful', 'Food', 'Travel', 'Fitness', 'Money', 'Home', 'Study']
/**
 * Each name is used as React key, as caption and as the end of a CSS variable: 'before-after'
 * takes its color from --concept-before-after. A new name therefore needs a matching variable in
 * the styles. Order matters too, since ManyChoices offers the first four.
 */
const concepts = [
  'tips',
  'pov',
  'story',
  'before-after',
  'day',
  'myth',
  'compare',
  'explain',
  'quote',
  'promo',
]

/**
 * Turns names into options whose value and label are the same: 'Serif' becomes value 'Serif' with
 * label 'Serif'. Names within one list must differ, or two options could not be told apart.
 */
const options = (names: readonly string[]) => names.map((name) => ({ value: name, label: name }))

export function MoreControls() {
  // Several parts set two cases side by side. One status passes its label with a {platform}
  // placeholder and the value separately, the other a finished text. One progress has a count of 4
  // out of 6, the other only a detail and no numbers. One thumbnail path stands for a picture that
  // is missing, and the pin is an empty object.
  return (
    <div className="dev-parts">
      <DevPart title="Button sizes and icons">
        <ButtonSizes />
      </DevPart>
      <DevPart title="Icon buttons">
        <div className="dev-row">
          <IconButton icon={Plus} label="New slide" keys={['⌘', 'N']} />
          <IconButton icon={Plus} label="New slide" size="compact" />
          <IconButton icon={RefreshCw} label="Check again" edge />
          <IconButton icon={Bookmark} label="Saved" aria-pressed="true" />
          <IconButton icon={RefreshCw} label="Checking …" busy />
          <IconButton icon={Ellipsis} label="More" disabled />
        </div>
      </DevPart>
      <DevPart title="Picture choices">
        <PictureSamples />
      </DevPart>
      <DevPart title="Text area and select">
        <LongFields />
      </DevPart>
      <DevPart title="Pills, filters, several at once">
        <ManyChoices />
      </DevPart>
      <DevPart title="Segmented, switch and consent with text">
        <Consent />
      </DevPart>
      <DevPart title="Growth of a post">
        <Sparkline label="Views" series={growth} />
      </DevPart>
      <DevPart title="Chips">
        <div className="dev-row">
          <Chip>Draft</Chip>
          <Chip size="sm">Draft</Chip>
          <Chip outline>1080 × 1920</Chip>
          <StatusChip
            status={makeStatus('succeeded', { label: 'Live · {platform}', values: { platform: 'TikTok' } })}
          />
          <StatusChip status={makeStatus('succeeded', { label: 'Fertig', outline: true })} />
          {concepts.map((concept) => (
            <Chip key={concept} size="sm" color={`var(--concept-${concept})`}>
              {concept}
            </Chip>
          ))}
        </div>
      </DevPart>
      <DevPart title="Progress">
        <StatusProgress
          status={makeStatus('running', { detail: 'Bilder werden erstellt', count: 4, total: 6 })}
        />
        <StatusProgress status={makeStatus('running', { detail: 'Texte schreiben' })} />
      </DevPart>
      <DevPart title="Page head">
        <PageHead
          title="Posts"
          meta="24"
          sub="Everything you made, and where it went."
          actions={<Button look="primary">New slideshow</Button>}
        />
      </DevPart>
      <DevPart title="Warning, and details folded away">
        <ErrorBanner
          tone="warning"
          title="TikTok asks for a new sign-in"
          action={<Button size="compact">Sign in</Button>}
        >
          Your planned posts wait.
        </ErrorBanner>
        <ErrorBanner
          title="The post could not be sent"
          details="POST /api/publications 502"
          detailsLabel="Details"
        >
          Nothing was sent.
        </ErrorBanner>
      </DevPart>
      <DevPart title="Brands and channels">
        <div className="dev-row">
          <BrandAvatar name="Loma" />
          <BrandAvatar name="Radarez" logo="/brand/ribbon/app-icon-128.png" />
          {['tiktok', 'instagram', 'youtube', 'bluesky', 'pinterest', 'linkedin'].map((id) => (
            <ChannelLogo key={id} id={id} />
          ))}
          {['tiktok', 'instagram', 'youtube'].map((id) => (
            <ChannelLogo key={id} id={id} small />
          ))}
        </div>
      </DevPart>
      <DevPart title="Decks">
        <Decks />
      </DevPart>
      <DevPart title="Pictures that are there, and that are not">
        <div className="dev-row">
          <ThumbnailImage src="/ui/starter/core-01.jpg" width={96} height={120} />
          <ThumbnailImage src="/media/gone.jpg" width={96} height={120} />
          <PinImage pin={{}} />
        </div>
      </DevPart>
    </div>
  )
}

function ButtonSizes() {
  // Kept in state so that the change into busy can be watched, not just the end result. The first
  // button only ever sets it and no timer ends it, so Reset is the way back.
  const [busy, setBusy] = useState(false)
  return (
    <>
      <div className="dev-row">
        <Button look="primary" size="main" trailing={ArrowRight}>
          Create
        </Button>
        <Button icon={Sparkles}>Ideas for my brand</Button>
        <Button size="compact">Open account</Button>
        <Button look="plain" trailing={ChevronDown}>
          English
        </Button>
      </div>
      <div className="dev-row">
        <Button icon={RefreshCw} busy={busy} onClick={() => setBusy(true)}>
          Press: busy for good
        </Button>
        <Button look="plain" onClick={() => setBusy(false)}>
          Reset
        </Button>
      </div>
    </>
  )
}

function LongFields() {
  // Starts above its limit on purpose of the sample: the text has 74 characters against a limit of
  // 60. Nothing here shortens it, so the counter gets the real length even when it is too high.
  const [text, setText] = useState(
    'No 5 am club, no ice bath. Just five small things I still do after a year.',
  )
  // Must equal one of the option values below, which are the language names themselves and not
  // codes.
  const [language, setLanguage] = useState('English')
  // The website field and the font select have a fixed value and an empty onChange, so they fall
  // back to that value after any input. The description and the language do change.
  return (
    <>
      <TextArea
        label="Description"
        counter={{ used: text.length, limit: 60 }}
        value={text}
        onChange={setText}
      />
      <TextField
        label="Website"
        hint="We read your colours and topics from it."
        value=""
        onChange={() => {}}
      />
      <Select
        label="Language"
        options={options(['English', 'Deutsch', 'Français'])}
        value={language}
        onChange={setLanguage}
      />
      <Select
        compact
        label="Font"
        options={options(['Social outline', 'Serif'])}
        value="Serif"
        onChange={() => {}}
      />
    </>
  )
}

function ManyChoices() {
  const [structure, setStructure] = useState('List')
  const [topic, setTopic] = useState('All')
  // A list, since several concepts can be chosen at once, whereas structure and topic hold a
  // single name. The starting entry 'tips' is among the four offered.
  const [chosen, setChosen] = useState<string[]>(['tips'])
  // Built by hand rather than with the options helper because each entry also carries a color. The
  // slice leaves tips, pov, story and before-after.
  const squares = concepts
    .slice(0, 4)
    .map((name) => ({ value: name, label: name, color: `var(--concept-${name})` }))
  return (
    <>
      <Pills label="Structure" options={options(structures)} value={structure} onChange={setStructure} />
      <Pills quiet label="Topic" options={options(topics)} value={topic} onChange={setTopic} />
      <PillChecks label="Concepts" options={squares} values={chosen} onChange={setChosen} />
    </>
  )
}

function Consent() {
  // Drives the switch and both checkboxes together. The disabled checkbox cannot be changed by
  // itself but still follows the other two.
  const [checked, setChecked] = useState(true)
  // Capitalised because the options helper uses the visible name as value. A lowercase 'carousel'
  // would match neither option.
  const [format, setFormat] = useState('Carousel')
  return (
    <>
      <Segmented
        compact
        label="Format"
        options={options(['Carousel', 'Reel'])}
        value={format}
        onChange={setFormat}
      />
      <Switch checked={checked} onChange={setChecked}>
        3 variants
      </Switch>
      <Checkbox checked={checked} onChange={setChecked}>
        Content, rights and accounts checked: I may publish these images and texts on the selected accounts.
      </Checkbox>
      <Checkbox checked={checked} disabled onChange={setChecked}>
        Can’t be changed now
      </Checkbox>
      <Fold title="Choose models yourself" meta="Optional">
        <LinkButton>Continue</LinkButton> <OutsideLink href="https://example.com">Privacy</OutsideLink>
      </Fold>
    </>
  )
}

/**
 * Six points, one a day at noon, with views rising from 900 to 7000. The index becomes the last
 * digit of the day, so the first point falls on the 20th and the last on the 25th. The pattern
 * cannot take more than ten points, as index 10 would give a three-digit day.
 */
const growth = [900, 2400, 4100, 4300, 6800, 7000].map((views, index) => ({
  at: `2026-10-2${index}T12:00:00Z`,
  views,
}))

function Decks() {
  // Both cards get this empty handler, so opening one leads nowhere.
  const open = () => {}
  // The second card tests a title with one very long word and more text than fits. Its progress of
  // 0.66 is typed in to go with the "4 of 6 images" in the meta text; neither is worked out from
  // the other, so they have to be changed together.
  return (
    <div className="dev-decks">
      <DeckCard
        picture={<DraftArtwork draft={sampleDraft('5 quiet habits that fixed my mornings', 'core-02')} />}
        chip={<Chip onPicture>Draft</Chip>}
        corner={<IconButton icon={Bookmark} label="Save" size="compact" onPicture />}
        title="5 quiet habits that fixed my mornings"
        meta="7 slides · Today"
        onOpen={open}
      />
      <DeckCard
        single
        picture={<DraftArtwork draft={sampleDraft('Nobody tells you this', 'core-03')} />}
        chip={<StatusChip status={makeStatus('running', { label: 'Bilder werden erstellt' })} onPicture />}
        progress={0.66}
        title="Donaudampfschifffahrtsgesellschaftskapitänsmützen und andere sehr lange Titel, die nicht passen"
        meta="6 slides · 4 of 6 images"
        onOpen={open}
      />
    </div>
  )
}

function PictureSamples() {
  // Holds the index of the picked choice, so exactly one is checked at any time. It starts at 0,
  // which is "Same photos".
  const [chosen, setChosen] = useState(0)
  // Both choices show the same draft and differ only in label and checked state. The picture is
  // given to sampleDraft as a path here, while the other samples pass a short name such as
  // core-02.
  return (
    <PictureChoices label="Look">
      {[0, 1].map((index) => (
        <PictureChoice
          key={index}
          look="row"
          checked={chosen === index}
          onPick={() => setChosen(index)}
          picture={<DraftArtwork draft={sampleDraft('Five quiet habits', '/ui/starter/food-1.jpg')} />}
          label={index === 0 ? 'Same photos' : 'Your own photo look'}
          hint="Nothing is decided yet"
        />
      ))}
    </PictureChoices>
  )
}
