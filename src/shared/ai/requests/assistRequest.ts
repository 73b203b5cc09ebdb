/**
 * The two texts that a rewrite or an evaluation sends: the person's instructions, and one
 * turn with the text to work on. The settings show the same texts as a preview.
 */
import type { EvaluationItem } from '../../schemas/ai.ts'
import {
  AI_INSTRUCTION_BLOCK_TYPES,
  type AiInstructionBlockType,
  type AiInstructionId,
  type AiInstructionScope,
  GRADE_BLOCK_LIST_SLOT,
  GRADE_BLOCK_NAME_SLOT,
  GRADE_BLOCK_TYPE_SLOT,
  TYPE_NAME_SLOT,
} from '../instructions/ids.ts'
import type { AiInstructionSet } from '../instructions/instructionSet.ts'
import type { AiProviderId } from '../providers.ts'
import {
  type AiAssistTarget,
  type AiEvaluationTarget,
  type EvaluatedKind,
  isEvaluationTarget,
} from '../targets.ts'
import { withoutBlankEnds } from './cleanReply.ts'
import { entryText, instructionScopeFor } from './instructionTexts.ts'
import { distinctTokens } from './tokens.ts'

export type AiAssistOptions = {
  target: AiAssistTarget
  provider: AiProviderId
  blockType?: string
  name?: string
  text: string
  /** What the person asks for in this run. */
  instruction?: string
  /** Blocks of the person's own, as examples of how they write; for blocks only. */
  ownExamples?: readonly string[]
  /** Leaves the examples out of the target's own instruction, to save room. */
  withoutWorkedExample?: true
  /** Of an evaluation: the kind of the item, and the blocks that a prompt is made of. */
  evaluated?: EvaluatedKind
  blocks?: EvaluationItem['blocks']
}

export type AiAssistRequest = { system: string; user: string; scope: AiInstructionScope }

export function assembleAssistRequest(
  set: AiInstructionSet,
  options: AiAssistOptions,
): AiAssistRequest {
  const scope = instructionScopeFor(set, options.provider)
  const read = (id: AiInstructionId) => entryText(set, scope, id)
  const say = (id: AiInstructionId) => read(id).trim()
  return { system: systemText(read, options), user: userTurn(say, set, options), scope }
}

/** An evaluation reads the saved item, and nothing else of the person's. */
export function evaluationRequestOptions(
  target: AiEvaluationTarget,
  provider: AiProviderId,
  item: EvaluationItem,
): AiAssistOptions {
  const { kind, name, blockType, blocks } = item
  return {
    target,
    provider,
    evaluated: kind,
    name,
    text: evaluatedText(target, item),
    ...(blockType !== '' && { blockType }),
    ...(blocks.length > 0 && { blocks }),
  }
}

/** What is private may stand in the value of a variable. */
export function evaluatedText(
  target: AiEvaluationTarget,
  { text, filledText }: Pick<EvaluationItem, 'text' | 'filledText'>,
): string {
  return target === 'privacy' ? filledText : text
}

export function isBlockTarget(target: AiAssistTarget): boolean {
  return target === 'block' || target === 'embeddedBlock'
}

type Read = (id: AiInstructionId) => string

function systemText(read: Read, options: AiAssistOptions): string {
  const { target, withoutWorkedExample, ownExamples = [] } = options
  const readOwn: Read = (id) => (withoutWorkedExample ? withoutWorkedExamples(read(id)) : read(id))
  if (isEvaluationTarget(target) || target === 'markdownDoc') return readOwn(target).trim()
  if (!isBlockTarget(target)) return paragraphs([read('base'), readOwn('staticPrompt')])

  const own = ownExamples.map((example) => `<example>\n${example}\n</example>`)
  return paragraphs([
    read('base'),
    blockInstruction(readOwn, options.blockType?.trim() ?? ''),
    own.length > 0 ? [read('block.ownExamples').trim(), ...own].filter(Boolean).join('\n\n') : '',
  ])
}

/** Removes what stands between the example tags, and the tags. */
function withoutWorkedExamples(text: string): string {
  return text
    .replace(/[ \t]*<example>[\s\S]*?<\/example>[ \t]*/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function blockInstruction(readOwn: Read, type: string): string {
  if (isInstructionBlockType(type)) return readOwn(`block.${type}`)
  const text = readOwn('block.custom')
  if (type !== '') return fill(text, { [TYPE_NAME_SLOT]: type })
  return text.replaceAll(`"${TYPE_NAME_SLOT}" `, '').replaceAll(TYPE_NAME_SLOT, '')
}

function isInstructionBlockType(type: string): type is AiInstructionBlockType {
  return (AI_INSTRUCTION_BLOCK_TYPES as readonly string[]).includes(type)
}

function userTurn(say: Read, set: AiInstructionSet, options: AiAssistOptions): string {
  if (options.target === 'grade') return gradeTurn(say, options)
  const text = withoutBlankEnds(options.text)
  if (options.target === 'privacy') {
    const isDocument = options.evaluated === 'markdownDoc'
    return `${say(isDocument ? 'userTurn.privacyDocument' : 'userTurn.privacy')}\n\n${text}`
  }

  const instruction = options.instruction?.trim() ?? ''
  const name = options.name?.trim() ?? ''
  const keep = options.target === 'markdownDoc' ? '' : say('userTurn.keep')
  const tokens = keep === '' ? [] : distinctTokens(text)
  const isBrief = text.trim().length < set.briefThreshold && instruction === ''
  return joined([
    name !== '' && `${say('userTurn.name')} ${name}`,
    isBrief ? brief(say, text, name) : `${say('userTurn.revise')}\n${text}`,
    instruction !== '' && `${say('userTurn.instruction')} ${instruction}`,
    tokens.length > 0 && `${keep} ${tokens.join(' ')}`,
  ])
}

/** A short text without an instruction says what to write, and isn't the text to improve. */
function brief(say: Read, text: string, name: string): string {
  if (text !== '') return `${say('userTurn.brief')}\n${text}`
  return say(name === '' ? 'userTurn.briefFromPurpose' : 'userTurn.briefFromName')
}

const GRADE_FRAMING = {
  block: 'userTurn.gradeSingleBlock',
  staticPrompt: 'userTurn.gradeStaticPrompt',
  markdownDoc: 'userTurn.gradeDocument',
} as const

function gradeTurn(say: Read, options: AiAssistOptions): string {
  const { evaluated = 'dynamicPrompt', blocks = [] } = options
  const name = options.name?.trim() ?? ''
  const nameLine = name !== '' && `${say('userTurn.name')} ${name}`
  const text = options.text.trim()
  if (evaluated !== 'dynamicPrompt') {
    const framing = withBlockType(say(GRADE_FRAMING[evaluated]), options.blockType?.trim() ?? '')
    return joined([nameLine, framing, text])
  }
  const list = blocks.map(listedBlock).join(', ') || 'none'
  return joined([
    nameLine,
    fill(say('userTurn.grade'), { [GRADE_BLOCK_LIST_SLOT]: list }),
    ...(blocks.length > 0 ? blocks.map((block) => labelledBlock(say, block)) : [text]),
  ])
}

function withBlockType(framing: string, type: string): string {
  if (type !== '') return fill(framing, { [GRADE_BLOCK_TYPE_SLOT]: type })
  return framing.replaceAll(`${GRADE_BLOCK_TYPE_SLOT} `, '').replaceAll(GRADE_BLOCK_TYPE_SLOT, '')
}

type EvaluatedBlock = EvaluationItem['blocks'][number]

/** A block without either stands in for one that is no longer there. */
const isMissing = ({ type, name }: EvaluatedBlock) => type.trim() === '' && name.trim() === ''

function listedBlock(block: EvaluatedBlock): string {
  if (isMissing(block)) return 'a block that is missing'
  const name = block.name.trim()
  return name === '' ? block.type.trim() : `${block.type.trim()} "${name}"`
}

function labelledBlock(say: Read, block: EvaluatedBlock): string {
  if (isMissing(block)) return block.text
  const label = fill(say('userTurn.gradeBlock'), {
    [GRADE_BLOCK_TYPE_SLOT]: block.type.trim(),
    [GRADE_BLOCK_NAME_SLOT]: block.name.trim(),
  })
  return `${label}\n${block.text}`
}

/** Puts values into their slots in one pass: a value may hold what looks like a slot. */
function fill(text: string, values: Record<string, string>): string {
  const bySlot = new Map(Object.entries(values))
  return text.replace(/\[[^[\]]*\]/g, (slot) => bySlot.get(slot) ?? slot)
}

const paragraphs = (parts: readonly string[]) => joined(parts.map((part) => part.trim()))

/** The parts that there are, a blank line between them. */
const joined = (parts: readonly (string | false)[]) =>
  parts.filter((part) => part !== false && part !== '').join('\n\n')
