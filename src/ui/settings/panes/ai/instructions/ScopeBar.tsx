/*
 * Picks the scope whose instructions are shown, and adds, removes or resets a whole scope. Changes
 * to the set go through save, and the scope on view moves only after a save that succeeded.
 * Resetting and removing first put a Question in state, which opens the dialog; confirm then
 * carries it out. Moving to another scope by the select or after adding a copy passes the
 * unsaved-text guard.
 */
import { useState } from 'react'
import {
  addProviderOverride,
  removeProviderOverride,
  resetAiInstructionScope,
} from '../../../../../shared/ai/instructions/editing.ts'
import type { AiInstructionScope } from '../../../../../shared/ai/instructions/ids.ts'
import {
  type AiInstructionSet,
  aiInstructionScopes,
} from '../../../../../shared/ai/instructions/instructionSet.ts'
import {
  AI_PROVIDERS,
  type AiProviderId,
  KEYED_AI_PROVIDER_IDS,
} from '../../../../../shared/ai/providers.ts'
import type { AiStatus } from '../../../../../shared/ai/status.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { OptionSelect } from '../../../../foundation/controls/OptionSelect.tsx'
import { QuestionDialog } from '../../../../foundation/controls/QuestionDialog.tsx'
import { useLastShown } from '../../../../foundation/useLastShown.ts'
import { scopeLabel } from './scopes.ts'
import { guardInstructions } from './unsavedInstruction.ts'
import type { SaveInstructions } from './useInstructions.ts'

interface ScopeBarProps {
  set: AiInstructionSet
  save: SaveInstructions
  status: AiStatus
  scope: AiInstructionScope
  onScope: (scope: AiInstructionScope) => void
}

/** Whose instructions are shown, and what can be done with all of them. */
export function ScopeBar({ set, save, status, scope, onScope }: ScopeBarProps) {
  const [isChoosing, setChoosing] = useState(false)
  // Null closes the dialog. Its words come from question instead, which is kept apart so that the
  // dialog doesn't lose its title and text at the moment asked is cleared.
  const [asked, setAsked] = useState<Question | null>(null)
  const { shown: question } = useLastShown(asked)
  const scopes = aiInstructionScopes(set)
  // True only for a provider's copy. The default and local scopes can be reset but not removed.
  const isOwnCopy = scope !== 'default' && scope !== 'local'

  async function customize(provider: AiProviderId) {
    setChoosing(false)
    // The copy must be in the set before the view moves to it. If the save fails, the scope stays
    // where it was. The guard comes after the save, so declining to leave an unsaved text still
    // keeps the new copy.
    if (await save((latest) => addProviderOverride(latest, provider))) {
      guardInstructions(() => onScope(provider))
    }
  }
  // Works on the scope in the question, not the one in the props, so it acts on what the person
  // was asked about.
  async function confirm({ kind, scope }: Question) {
    setAsked(null)
    if (kind === 'reset') {
      const done = 'Instructions reset to the built-in text.'
      await save((latest) => resetAiInstructionScope(latest, scope), done)
    } else if (scope !== 'default') {
      // Leaves the removed scope only once it is gone from the set; after a failed save the
      // provider's copy stays on view. The check for the default scope also narrows the type to
      // one that has a copy to remove.
      if (await save((latest) => removeProviderOverride(latest, scope))) onScope('default')
    }
  }

  const texts = question && questionTexts(question)
  return (
    <div className="px-4 py-3">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <label htmlFor="ai-instructions-scope" className="text-small font-medium">
          Instructions for
        </label>
        <OptionSelect
          id="ai-instructions-scope"
          className="h-8 w-50"
          value={scope}
          options={scopes.map((each) => ({ value: each, label: scopeLabel(each) }))}
          onChange={(chosen) => guardInstructions(() => onScope(chosen))}
        />
        <div className="ml-auto flex flex-wrap gap-1">
          {scope === 'default' && (
            <Button
              variant="ghost"
              size="sm"
              aria-expanded={isChoosing}
              onClick={() => setChoosing(!isChoosing)}
            >
              Customize for a provider
            </Button>
          )}
          {isOwnCopy && (
            <Button variant="ghost" size="sm" onClick={() => setAsked({ kind: 'remove', scope })}>
              Remove {AI_PROVIDERS[scope].label}'s own instructions
            </Button>
          )}
          <Button variant="ghost" size="sm" onClick={() => setAsked({ kind: 'reset', scope })}>
            Reset all
          </Button>
        </div>
      </div>
      {scope === 'default' ? (
        isChoosing && <Customize scopes={scopes} status={status} onChoose={customize} />
      ) : (
        <p className="mt-2 text-text-2">
          {scope === 'local'
            ? 'The local model uses these instead of the instructions for every provider. They are written for the smaller model that runs on this computer, with a worked example for each kind of text. Reset puts them back.'
            : `${AI_PROVIDERS[scope].label} uses these instead of the instructions for every provider.`}
        </p>
      )}
      {question && texts && (
        <QuestionDialog
          open={asked !== null}
          title={texts.title}
          onCancel={() => setAsked(null)}
          confirmLabel={texts.confirmLabel}
          onConfirm={() => confirm(question)}
        >
          {texts.text}
        </QuestionDialog>
      )}
    </div>
  )
}

interface CustomizeProps {
  scopes: readonly AiInstructionScope[]
  status: AiStatus
  onChoose: (provider: AiProviderId) => void
}

function Customize({ scopes, status, onChoose }: CustomizeProps) {
  // Offers providers that are configured and have no copy yet. With two configured and one of them
  // already in scopes, one button is left; with none left, the hint takes their place.
  const providers = KEYED_AI_PROVIDER_IDS.filter(
    (id) => status.providers[id].configured && !scopes.includes(id),
  )
  return (
    <div className="mt-2.5 rounded-card bg-press px-3 py-2.5">
      <p className="text-text-2">
        The provider gets its own copy of every entry, starting from the ones below, and uses only
        its copy from then on.
      </p>
      {providers.length > 0 ? (
        <div className="mt-2 flex flex-wrap gap-2">
          {providers.map((id) => (
            <Button key={id} variant="outline" size="sm" onClick={() => onChoose(id)}>
              Customize for {AI_PROVIDERS[id].label}
            </Button>
          ))}
        </div>
      ) : (
        <p className="mt-1">
          Set up a provider under AI providers first. Each provider can have one copy.
        </p>
      )}
    </div>
  )
}

/**
 * What the dialog asks, and everything confirm needs to carry it out.
 */
interface Question {
  kind: 'reset' | 'remove'
  scope: AiInstructionScope
}

function questionTexts({ kind, scope }: Question) {
  // The default scope is no provider and has no row to take a label from. Its empty label isn't
  // shown, since the reset text words that scope separately and removal isn't offered for it.
  const label = scope === 'default' ? '' : AI_PROVIDERS[scope].label
  if (kind === 'remove') {
    return {
      title: `Remove ${label}'s own instructions?`,
      text: 'That provider goes back to the instructions for every provider. Its own copy, and any changes to it, are deleted.',
      confirmLabel: 'Remove',
    }
  }
  // For the default scope the sentence begins "Every entry for every provider goes back to the
  // built-in text", then takes its addition from ALSO_RESET. A provider's copy has no addition, so
  // the sentence ends there.
  const whose = scope === 'default' ? 'for every provider' : `in ${label}'s own copy`
  return {
    title: 'Reset every instruction?',
    text: `Every entry ${whose} goes back to the built-in text${ALSO_RESET[scope] ?? ''}. Your changes to them are lost.`,
    confirmLabel: 'Reset all',
  }
}

/**
 * What a reset changes besides the entries, worded to continue the sentence in questionTexts,
 * hence the leading comma. It must stay in step with what resetAiInstructionScope does, or the
 * question misleads. It may stand below the function because it is read only when that is called.
 */
const ALSO_RESET: Partial<Record<AiInstructionScope, string>> = {
  default:
    ', and so do the short-text length, the three suggestions, the settings for using your own blocks as examples and the chat limits for cloud providers',
  local:
    ', and so do the longest answer, how much the wording varies, the longest chat reply and the longest chat summary',
}
