import {
  AI_INSTRUCTION_DEFAULTS,
  AI_INSTRUCTIONS_DEFAULT_VERSION,
  type AiInstructionDefault,
} from './cloudDefaults.ts'
import type { AiInstructionId, AiInstructionScope, AiInstructionTarget } from './ids.ts'
import { AI_INSTRUCTIONS_LOCAL_DEFAULT_VERSION, LOCAL_TEXT } from './localTexts.ts'
import { isInt } from './ranges.ts'

/** One instruction of the person's set, in one scope. */
export type AiInstructionEntry = {
  id: AiInstructionId
  target: AiInstructionTarget
  blockType?: string
  scope: AiInstructionScope
  text: string
  /** The version of the built-in texts that this one is based on. */
  defaultVersion: number
  userModified: boolean
}

export const AI_INSTRUCTION_LOCAL_DEFAULTS: readonly AiInstructionDefault[] =
  AI_INSTRUCTION_DEFAULTS.map((builtIn) => ({ ...builtIn, ...LOCAL_TEXT[builtIn.id] }))

/** The providers with built-in texts of their own, which every set holds. */
const SHIPPED_PROVIDER_SETS = {
  local: {
    version: AI_INSTRUCTIONS_LOCAL_DEFAULT_VERSION,
    entries: AI_INSTRUCTION_LOCAL_DEFAULTS,
  },
}

type ShippedSetScope = keyof typeof SHIPPED_PROVIDER_SETS

const CLOUD_DEFAULT_BY_ID = byId(AI_INSTRUCTION_DEFAULTS)
const LOCAL_DEFAULT_BY_ID = byId(AI_INSTRUCTION_LOCAL_DEFAULTS)

export function isShippedSetScope(scope: string): scope is ShippedSetScope {
  return Object.hasOwn(SHIPPED_PROVIDER_SETS, scope)
}

export function aiInstructionsDefaultVersionFor(scope: AiInstructionScope): number {
  return isShippedSetScope(scope)
    ? SHIPPED_PROVIDER_SETS[scope].version
    : AI_INSTRUCTIONS_DEFAULT_VERSION
}

export function defaultsFor(scope: AiInstructionScope): readonly AiInstructionDefault[] {
  return isShippedSetScope(scope) ? SHIPPED_PROVIDER_SETS[scope].entries : AI_INSTRUCTION_DEFAULTS
}

export function aiInstructionDefaultFor(
  id: string,
  scope: AiInstructionScope,
): AiInstructionDefault {
  const found = (scope === 'local' ? LOCAL_DEFAULT_BY_ID : CLOUD_DEFAULT_BY_ID).get(id)
  if (!found) throw new Error(`Unknown AI instruction: ${id}`)
  return found
}

/** The entry of a built-in text that the person hasn't changed. */
export function fromDefault(
  builtIn: AiInstructionDefault,
  scope: AiInstructionScope,
): AiInstructionEntry {
  return {
    id: builtIn.id,
    target: builtIn.target,
    ...(builtIn.blockType && { blockType: builtIn.blockType }),
    scope,
    text: builtIn.text,
    defaultVersion: aiInstructionsDefaultVersionFor(scope),
    userModified: false,
  }
}

export function shippedEntries(): AiInstructionEntry[] {
  return Object.keys(SHIPPED_PROVIDER_SETS)
    .filter(isShippedSetScope)
    .flatMap((scope) => defaultsFor(scope).map((builtIn) => fromDefault(builtIn, scope)))
}

/** A stored version, never above today's. An unusable one is 0, older than every text. */
export function clampVersion(value: unknown, scope: AiInstructionScope = 'default'): number {
  return isInt(value) && value >= 0 ? Math.min(value, aiInstructionsDefaultVersionFor(scope)) : 0
}

function byId(defaults: readonly AiInstructionDefault[]): Map<string, AiInstructionDefault> {
  return new Map(defaults.map((builtIn) => [builtIn.id, builtIn]))
}
