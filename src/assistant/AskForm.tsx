/*
 * Draws a question of the assistant as a form and collects the answers as strings, keyed by field
 * id. AskForm owns the values, and AskField picks a control by field type and reports changes
 * upwards. Each change also goes into a map shared by all forms and is stored from there, so a
 * form mounted again finds its entries. Pictures are uploaded first, and sending waits until none
 * is under way.
 */
import { Check } from 'lucide'
import { type FormEvent, type JSX, useId, useState } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { MOST_PICTURE_BYTES, uploadPicture } from '../clients/picture-upload.ts'
import { Button } from '../kit/Button.tsx'
import { Checkbox } from '../kit/Checkbox.tsx'
import { PillChecks, Pills } from '../kit/Pills.tsx'
import { useProblem } from '../kit/use-problem.ts'
import type { AssistantField } from '../models/assistant/assistant-actions.ts'
import { messageOf } from '../models/core/app-error.ts'
import { type MessageOf, restoreEntered, storeEntered } from './chat-messages.ts'

interface AskFormProps {
  /**
   * Its values are set once the form was sent; from then on the fields are disabled and the submit
   * button is gone.
   */
  message: MessageOf<'ask'>
  /** Nothing was said since: the chat waits for this answer. */
  isLatest: boolean
  /** The assistant is at something else. */
  isBusy: boolean
  onSubmit: (message: MessageOf<'ask'>, values: Record<string, string>) => void
}

/** Closing the chat, or another brand, keeps it. */
const entered = restoreEntered()

/** What the assistant can't decide alone, asked as a small form. Once sent, it shows what was answered. */
export function AskForm({ message, isLatest, isBusy, onSubmit }: AskFormProps): JSX.Element {
  const { t } = useLocale()
  const { id: messageId, ask, values: sent } = message
  // Sent answers come first, then what was typed before, and only then the values the assistant
  // suggested.
  const [values, setValues] = useState<Record<string, string>>(
    () =>
      sent ?? entered.get(messageId) ?? Object.fromEntries(ask.fields.map(({ id, value }) => [id, value])),
  )
  // Also for a picture that arrives once the chat was closed.
  const enter = (id: string, value: string) => {
    // Builds on the map, not on the state an old closure saw. If a picture upload starts while the
    // topic is empty and 'Tee' is typed meanwhile, the finished upload adds its address and keeps
    // 'Tee'.
    const next = { ...(entered.get(messageId) ?? values), [id]: value }
    entered.set(messageId, next)
    storeEntered(entered)
    setValues(next)
  }
  // A count, not a flag, since two picture fields can upload at once: 0, 1, 2, then back to 1
  // while one is still running.
  const [uploads, setUploads] = useState(0)
  // Spaces alone don't fill a required field.
  const isIncomplete = ask.fields.some(({ id, required }) => required && !values[id]?.trim())
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // A running upload blocks sending, because the picture's address isn't among the values yet.
    if (!sent && !isIncomplete && uploads === 0) onSubmit(message, values)
  }
  return (
    <form className={sent ? 'chat-card is-over' : 'chat-card'} onSubmit={submit}>
      {ask.title && <strong>{ask.title}</strong>}
      {ask.fields.map((field) => (
        <AskField
          key={field.id}
          field={field}
          value={values[field.id] ?? ''}
          onChange={(value) => enter(field.id, value)}
          onUpload={(count) => setUploads((current) => current + count)}
          disabled={Boolean(sent)}
        />
      ))}
      {!sent && (
        <div className="chat-card-actions">
          <Button
            type="submit"
            look={isLatest ? 'primary' : undefined}
            busy={uploads > 0}
            disabled={isIncomplete || isBusy}
          >
            {ask.submit || t('Weiter')}
          </Button>
        </div>
      )}
    </form>
  )
}

interface AskFieldProps {
  field: AssistantField
  value: string
  onChange: (value: string) => void
  /** A picture begins to be stored, or has ended: 1 or -1. */
  onUpload: (count: 1 | -1) => void
  disabled: boolean
}

/**
 * Types not listed fall back to a text input. That includes 'times', which takes several times in
 * one line.
 */
const INPUT_TYPES: Partial<Record<AssistantField['type'], string>> = { time: 'time', number: 'number' }

function AskField({ field, value, onChange, onUpload, disabled }: AskFieldProps): JSX.Element {
  const { t } = useLocale()
  const id = useId()
  const { type, label, placeholder } = field
  if (type === 'choice' || type === 'multi') {
    return <Options {...{ field, value, onChange, disabled }} />
  }
  if (type === 'image') {
    return <PictureField {...{ label, value, onChange, onUpload, disabled }} />
  }
  // Values are strings throughout, so the checkbox writes 'true' or 'false'; an empty value shows
  // as unchecked.
  if (type === 'confirm') {
    return (
      <div className="chat-field">
        <span>{label}</span>
        <Checkbox
          checked={value === 'true'}
          disabled={disabled}
          onChange={(checked) => onChange(String(checked))}
        >
          {placeholder || t('Ja')}
        </Checkbox>
      </div>
    )
  }
  // Shared by the textarea and the input, so both behave alike.
  const control = {
    id,
    value,
    disabled,
    className: 'chat-typed',
    placeholder: type === 'times' ? '08:00, 19:00' : placeholder,
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  }
  return (
    <div className="chat-field">
      <label htmlFor={id}>{label}</label>
      {type === 'textarea' ? (
        <textarea {...control} rows={3} />
      ) : (
        <input {...control} type={INPUT_TYPES[type] ?? 'text'} />
      )}
    </div>
  )
}

/**
 * A multiple choice is kept as one string joined by '|': choosing a and c gives 'a|c'. An option
 * value must therefore not contain that sign itself.
 */
function Options({ field, value, onChange, disabled }: Omit<AskFieldProps, 'onUpload'>): JSX.Element {
  // Splitting also suits a single choice, which yields just itself, so one test sets the check
  // mark for both kinds.
  const options = field.options.map((option) => ({
    value: option.value,
    label: option.label,
    hint: option.hint || undefined,
    icon: value.split('|').includes(option.value) ? Check : undefined,
    disabled,
  }))
  // An empty string splits into one empty entry, which the filter removes so that nothing counts
  // as chosen.
  return (
    <div className="chat-field">
      <span aria-hidden="true">{field.label}</span>
      {field.type === 'multi' ? (
        <PillChecks
          label={field.label}
          options={options}
          values={value.split('|').filter(Boolean)}
          onChange={(values) => onChange(values.join('|'))}
        />
      ) : (
        <Pills label={field.label} options={options} value={value} onChange={onChange} />
      )}
    </div>
  )
}

function PictureField({
  label,
  value,
  onChange,
  onUpload,
  disabled,
}: Omit<AskFieldProps, 'field'> & { label: string }) {
  const { t } = useLocale()
  const [problem, tell] = useProblem()
  // Cancelling the file dialog or picking too large a file returns before the count is raised.
  // After that, errors are caught, so every 1 is followed by its -1 and the form can't stay
  // blocked by a failed upload.
  const upload = async (file: File | undefined) => {
    if (!file) return
    if (file.size > MOST_PICTURE_BYTES) return tell(t('Wähle ein PNG, JPEG oder WebP bis 12 MB.'))
    tell('')
    onUpload(1)
    try {
      // The address is entered before the count drops, so the form can't be sent between the two
      // without the new picture.
      onChange((await uploadPicture(file)).url)
    } catch (error) {
      // The one that was chosen before stays.
      tell(t(messageOf(error)))
    }
    onUpload(-1)
  }
  return (
    <div className="chat-field">
      <span>{label}</span>
      <label className="chat-picture">
        {value && <img src={value} alt="" />}
        {t(value ? 'Anderes Bild' : 'Bild auswählen')}
        <input
          type="file"
          accept="image/png,image/jpeg,image/webp"
          disabled={disabled}
          onChange={({ target }) => {
            // The file is taken out first, because emptying the input also clears its file list.
            void upload(target.files?.[0])
            // The same file can be tried again.
            target.value = ''
          }}
        />
      </label>
      {problem && (
        <p className="field-error" role="alert">
          {problem}
        </p>
      )}
    </div>
  )
}
