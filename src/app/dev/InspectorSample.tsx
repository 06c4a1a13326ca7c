/*
 * Lets the inspector's controls be tried without an editor behind them. Each control changes a
 * plain local state, and the callbacks meant for an undo history, seal and the three gesture
 * steps, write their names into a log instead. The log is printed beside the inspector, so one can
 * see which steps a control reports and in what order. Nothing can be undone here.
 */
import { TextAlignCenter, TextAlignEnd, TextAlignStart } from 'lucide'
import { useState } from 'react'
import { CollapsibleSection } from '../../kit/inspector/CollapsibleSection.tsx'
import { FontSizeField, FontWeightControl } from '../../kit/inspector/FontFields.tsx'
import { InspectorRow } from '../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../kit/inspector/SliderNumberField.tsx'
import { EditorColorField } from '../../kit/inspector/SwatchColorField.tsx'
import { SwitchRow } from '../../kit/inspector/SwitchRow.tsx'
import { DevPart } from './DevPart.tsx'

/**
 * The values must include the starting state of align, 'center', or no segment would match at
 * first.
 */
const alignments = [
  { value: 'left', label: 'Left', icon: TextAlignStart },
  { value: 'center', label: 'Centre', icon: TextAlignCenter },
  { value: 'right', label: 'Right', icon: TextAlignEnd },
]

/** The controls of the editor's inspector, with what its undo history hears of them. */
export function InspectorSample() {
  const [log, setLog] = useState<string[]>([])
  const [size, setSize] = useState(97)
  const [weight, setWeight] = useState(700)
  const [align, setAlign] = useState('center')
  const [color, setColor] = useState('#ffffff')
  const [opacity, setOpacity] = useState(100)
  const [shadow, setShadow] = useState(false)

  // Takes a name and returns the handler that logs it. The last eleven entries are kept and the
  // new one is added, so the log never exceeds twelve: with twelve present, the oldest drops out.
  // The updater form matters because a control may report several steps before the next render,
  // and each has to build on the one before.
  const note = (entry: string) => () => setLog((before) => [...before.slice(-11), entry])
  // Spread into the controls that take both seal and gesture: size, color and opacity. The weight,
  // alignment and shadow controls get seal alone.
  const steps = {
    seal: note('seal'),
    gesture: { begin: note('begin'), end: note('end'), cancel: note('cancel') },
  }
  return (
    <div className="dev-parts">
      <DevPart title="Inspector">
        <div className="dev-inspector">
          <CollapsibleSection title="Font" remember="dev.font">
            <FontSizeField rowLabel="Size" value={size} onChange={setSize} {...steps} />
            <FontWeightControl font="manrope" value={weight} onChange={setWeight} seal={steps.seal} />
            <InspectorRow label="Alignment">
              <SegmentedControl
                label="Alignment"
                options={alignments}
                value={align}
                onChange={setAlign}
                seal={steps.seal}
              />
            </InspectorRow>
            <InspectorRow label="Color">
              <EditorColorField
                value={color}
                onChange={setColor}
                colors={['#e8c87a', '#c9553d', '#2f4f46']}
                {...steps}
              />
            </InspectorRow>
          </CollapsibleSection>
          <CollapsibleSection title="Effects" remember="dev.effects">
            <SwitchRow label="Shadow" checked={shadow} onChange={setShadow} seal={steps.seal} />
            <SwitchRow
              label="Uppercase"
              hint="Not with this font"
              disabled
              checked={false}
              onChange={() => {}}
            />
            <RangeRow
              label="Opacity"
              min={0}
              max={100}
              value={opacity}
              display={`${opacity} %`}
              onChange={setOpacity}
              {...steps}
            />
          </CollapsibleSection>
          <CollapsibleSection title="Position & size" remember="dev.geometry" defaultOpen={false}>
            Folded
          </CollapsibleSection>
        </div>
      </DevPart>
      <DevPart title="What undo hears">
        <p className="tabular">{log.join(' · ') || 'Nothing yet'}</p>
      </DevPart>
    </div>
  )
}
