/*
 * Asks the person before a model is downloaded or removed. The control's question decides which
 * dialog appears, and the answers go back to the same control: cancelling dismisses the question,
 * and confirming starts the download, accepts the licence or removes the model. While an action is
 * running, the dialog is marked as busy.
 */
import { ExternalLink } from 'lucide-react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../../../shared/ai/providers.ts'
import { OutsideLink } from '../../../../foundation/controls/OutsideLink.tsx'
import { QuestionDialog } from '../../../../foundation/controls/QuestionDialog.tsx'
import { useLastShown } from '../../../../foundation/useLastShown.ts'
import { aboutGbText, downloadConfirmation, licenceName } from './texts.ts'
import { useAssistProvider } from './useAssistProvider.ts'
import type { LocalModelControl, LocalModelQuestion } from './useLocalModel.ts'

/** The questions on the way to a model, and from it. */
export function LocalModelDialogs({ model }: { model: LocalModelControl }) {
  // The last question stays here after model.question has become null, so the dialog still has its
  // text while it closes. The round as key gives a new question a fresh component.
  const { shown, round } = useLastShown(model.question)
  if (!shown) return null
  return <Question key={round} question={shown} model={model} />
}

function Question({ question, model }: { question: LocalModelQuestion; model: LocalModelControl }) {
  // withoutLocal is the provider that would take over once the local model is gone, and is empty
  // if there is none.
  const { provider, withoutLocal } = useAssistProvider(model.status)
  // Open follows the live question and not the kept one, so dismissing closes the dialog although
  // its content is still rendered.
  const shared = {
    open: model.question !== null,
    onCancel: model.dismiss,
    busy: model.busy !== null,
  }
  switch (question.kind) {
    case 'confirm': {
      const { title, paragraphs, confirmLabel } = downloadConfirmation(question.offer)
      return (
        <QuestionDialog
          {...shared}
          title={title}
          confirmLabel={confirmLabel}
          harmful={false}
          onConfirm={() => {
            // The question goes first, so the dialog doesn't stay open and busy during a long
            // download. The progress shows in the card.
            model.dismiss()
            void model.download(question.offer.name)
          }}
        >
          {paragraphs.map((text) => (
            <p key={text} className="not-first:mt-2.5">
              {text}
            </p>
          ))}
        </QuestionDialog>
      )
    }
    case 'licence': {
      const { displayName, licence, licenceUrl, bytes } = question.info
      const name = licenceName(licence)
      // May be empty, and the text then leaves out the size along with its brackets.
      const size = aboutGbText(bytes)
      return (
        <QuestionDialog
          {...shared}
          title="Download the local model"
          confirmLabel="Accept and download"
          harmful={false}
          onConfirm={() => model.acceptLicence(question.name)}
        >
          <p>
            {displayName} is shared under the {name}. Read it before you download the model
            {size && ` (about ${size})`}.
          </p>
          <p className="mt-2.5">
            <OutsideLink href={licenceUrl} className="inline-flex items-center gap-1.5">
              Read the {name}
              <ExternalLink aria-hidden className="size-3.5" />
            </OutsideLink>
          </p>
        </QuestionDialog>
      )
    }
    case 'remove': {
      // Shown just when AI assist uses the local model now, since removing it changes nothing for
      // another provider. Each text starts with a space because it follows a finished sentence.
      const next = withoutLocal
        ? ` AI assist will use ${AI_PROVIDERS[withoutLocal].label} instead.`
        : " AI assist won't work until you download the model again or add an API key."
      return (
        <QuestionDialog
          {...shared}
          title="Remove the local model?"
          confirmLabel="Remove"
          onConfirm={model.remove}
        >
          This deletes the downloaded model from this computer. You can download it again later.
          {provider === LOCAL_AI_PROVIDER && next}
        </QuestionDialog>
      )
    }
  }
}
