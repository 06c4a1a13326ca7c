/*
 * Shows a collection and sends each change of it to the service. Changes to the collection pass
 * through `run`, which marks what is going on, waits for `onChanged` and shows a problem in the
 * sheet; only taking back a removed photo goes its own way, since its notice can outlive the
 * sheet. The photos come from the `collection` prop and are not copied, so a change appears when
 * the parent passes a new one. Where changes are not allowed, only the photos and the closing
 * button are left.
 */
import './collections.css'
import { Images, Scissors, Trash2, Upload, X } from 'lucide'
import { type JSX, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { roadToBrand } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { FileDrop } from '../../kit/FileDrop.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { InPlaceQuestion } from '../../kit/InPlaceQuestion.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { useProblem } from '../../kit/use-problem.ts'
import type {
  CollectionItem,
  ImageCollection,
  ItemOrigin,
} from '../../models/collections/image-collection.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { AffectedAutomations } from '../automations/AffectedAutomations.tsx'
import {
  addToCollection,
  cutOut,
  deleteCollection,
  removeFromCollection,
  renameCollection,
  takeBackRemoval,
} from './collections-client.ts'
import { PhotoInput } from './PhotoInput.tsx'
import { collectPhotos, uploadProblem } from './upload-photos.ts'

/**
 * The labels are German and go through `t` when they are shown. The type demands one for each
 * origin; a source without one is shown as it is.
 */
export const ITEM_ORIGIN_LABELS: Readonly<Record<ItemOrigin, string>> = {
  pinterest: 'Pinterest',
  upload: 'Hochgeladen',
  cutout: 'Freigestellt',
  starter: 'Startfoto',
  draft: 'Entwurf',
}

/** One collection: its name and its photos. */
export function CollectionSheet({
  collection,
  onClose,
  onChanged,
  onPinterest,
}: {
  collection: ImageCollection
  onClose: () => void
  /** After every change that the service has kept. */
  onChanged: () => void | Promise<void>
  onPinterest: () => void
}): JSX.Element {
  const { t } = useLocale()
  // One hidden file input serves both the upload button and the drop area.
  const chooser = useRef<HTMLInputElement>(null)
  // A draft of its own: a later `collection` with another name does not overwrite what is being
  // typed.
  const [name, setName] = useState(collection.name)
  /** What runs: the id of a photo, or the kind of work. */
  const [running, setRunning] = useState('')
  const [problem, setProblem] = useProblem()
  // While it is true, the question takes the place of the delete button, the closing button is
  // gone, and the automations that use the collection are listed.
  const [asksToDelete, setAsksToDelete] = useState(false)
  const { id, items } = collection
  /** A phone uses what there is; it is kept on the computer. */
  const mayChange = mayAsk(`collections/${id}/add`)

  // Resolves to whether the work went through and never rejects, so callers can go on from the
  // answer alone. An `onChanged` that fails counts as a failure, too.
  async function run(work: string, action: () => Promise<unknown>): Promise<boolean> {
    setRunning(work)
    setProblem('')
    try {
      const note = await action()
      await onChanged()
      // Work can succeed and still have something to say, such as an upload with a problem to
      // report. The text is then shown, but the answer stays true.
      if (typeof note === 'string') setProblem(note)
      return true
    } catch (error) {
      setProblem(t(messageOf(error)))
      return false
    } finally {
      // Only now, after `onChanged`, do the buttons work again, so the next press already meets
      // the changed collection if the parent waited for it.
      setRunning('')
    }
  }
  // The last name sent, kept in a ref so that it counts at once, without a render. Enter blurs the
  // field and sends "Küche"; closing calls `rename` again, finds the same text and sends nothing.
  const sentName = useRef(collection.name)
  const rename = () => {
    const text = name.trim()
    if (!text || text === sentName.current) return
    // Set before the request, so that a second call while it runs is stopped, too.
    sentName.current = text
    void run('rename', () => renameCollection(id, text)).then((isDone) => {
      // An empty name is never sent, so the empty string matches nothing and the same text can be
      // tried again.
      if (!isDone) sentName.current = ''
    })
  }
  /** Escape leaves the field without a word to it. */
  const close = () => {
    rename()
    onClose()
  }
  const upload = (files: File[]) =>
    run('upload', async () => {
      // What `uploadProblem` returns becomes the note of `run`, and a text in it appears in the
      // banner.
      return uploadProblem(await collectPhotos(files, { id }), t)
    })
  /** The notices that offer removed photos again. */
  const removals = useRef<(string | undefined)[]>([])
  const remove = async () => {
    // If deleting fails, the sheet stays open with the reason, and the notices keep their undo.
    if (!(await run('delete', () => deleteCollection(id)))) return
    // Their "Undo" would seem to bring the collection back.
    for (const notice of removals.current) if (notice) closeToast(notice)
    onClose()
  }
  const removePhoto = async ({ id: photo }: CollectionItem) => {
    // Taken before the first wait and kept for the undo, which may come up to 20 seconds later and
    // has to go the same way as the removal.
    const road = roadToBrand()
    // The `void` drops the service's answer, so `run` has no text to mistake for a note. After a
    // failure there is nothing to take back, and no notice appears.
    if (!(await run('remove', async () => void (await removeFromCollection(id, [photo]))))) return
    const takeBack = async () => {
      try {
        await takeBackRemoval(id, [photo], road)
        await onChanged()
      } catch (error) {
        // The sheet may be closed by now, so its banner would not be seen; a toast is.
        showToast({ message: messageOf(error), tone: 'error' })
      }
    }
    const notice = showToast({
      message: 'Foto entfernt.',
      // By keyboard, it takes a while to get there.
      duration: 20_000,
      action: { label: 'Rückgängig', onClick: () => void takeBack() },
    })
    // Kept for `remove`, which closes these notices once the collection is gone. Several can be
    // open at once, one for each removed photo.
    removals.current.push(notice)
  }
  return (
    <Modal
      title={mayChange ? t('Bildsammlung') : collection.name}
      wide
      parted
      initialFocus=".modal-content button"
      onClose={close}
      actions={
        <>
          <span className="modal-note">
            {!mayChange ? null : asksToDelete ? (
              <InPlaceQuestion
                confirmLabel={t('Sammlung löschen')}
                busy={running === 'delete'}
                onConfirm={() => void remove()}
                onCancel={() => setAsksToDelete(false)}
              />
            ) : (
              <Button look="danger" icon={Trash2} onClick={() => setAsksToDelete(true)}>
                {t('Sammlung löschen')}
              </Button>
            )}
          </span>
          {!asksToDelete && (
            <Button look="primary" onClick={close}>
              {t('Fertig')}
            </Button>
          )}
        </>
      }
    >
      <div className="collection-sheet">
        {mayChange && (
          <>
            <div className="collection-sheet-head">
              <TextField
                label={t('Name der Sammlung')}
                labelHidden
                value={name}
                maxLength={80}
                onChange={setName}
                onBlur={rename}
                onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
              />
              <Button icon={Images} onClick={onPinterest}>
                {t('Bilder von Pinterest')}
              </Button>
              <Button icon={Upload} disabled={running !== ''} onClick={() => chooser.current?.click()}>
                {t('Hochladen')}
              </Button>
            </div>
            <PhotoInput ref={chooser} onFiles={(files) => void upload(files)} />
            <FileDrop
              className="collection-drop"
              disabled={running !== ''}
              chooser={chooser}
              onFiles={(files) => void upload(files)}
            >
              {running === 'upload' ? <Spinner /> : <Icon icon={Upload} />}
              {t('Bilder hierher ziehen oder auswählen')}
            </FileDrop>
          </>
        )}
        {problem && <ErrorBanner className="banner-in-sight" title={problem} />}
        {asksToDelete && (
          <AffectedAutomations
            title={t(
              'Diese Automationen verwenden sie und nehmen ohne eine andere Sammlung danach die Fotos der Vorlage:',
            )}
            isAffected={({ images, collections }) =>
              images === 'collection' && [collections?.hook, collections?.body].includes(id)
            }
          />
        )}
        <ul className="collection-photos">
          {items.map((item) => (
            <li key={item.id} data-busy={running === item.id || undefined}>
              <ThumbnailImage src={item.url} alt={item.alt} sizes="160px" />
              <Chip size="sm" onPicture>
                {t(ITEM_ORIGIN_LABELS[item.source] ?? item.source)}
              </Chip>
              {mayChange && (
                <span className="collection-photo-actions">
                  <IconButton
                    icon={Scissors}
                    size="compact"
                    onPicture
                    label={t('Freistellen')}
                    busy={running === item.id}
                    disabled={running !== ''}
                    onClick={() =>
                      void run(item.id, async () => {
                        // Cutting out takes time. Both requests use the road from the moment of
                        // the press, whatever changes in between.
                        const road = roadToBrand()
                        const { url } = await cutOut(item.url, road)
                        // The cutout is added as a photo of its own; nothing here removes the
                        // original.
                        await addToCollection(id, [{ url, source: 'cutout' }], road)
                      })
                    }
                  />
                  <IconButton
                    icon={X}
                    size="compact"
                    onPicture
                    label={t('Entfernen')}
                    disabled={running !== ''}
                    onClick={() => void removePhoto(item)}
                  />
                </span>
              )}
            </li>
          ))}
        </ul>
      </div>
    </Modal>
  )
}
