import { z } from 'zod'
import type { Prompt } from '../../items.ts'
import { PromptFormatSchema, PromptItemKindSchema } from '../../schemas/items.ts'
import {
  BlockReferenceSchema,
  PromptFromCodeInputSchema,
  PromptInputSchema,
  type PromptPatch,
  PromptPatchSchema,
  type ResolvedPrompt,
} from '../../schemas/prompts.ts'
import { recordOf } from '../../schemas/record.ts'
import { isSkillType } from '../../text/categories.ts'
import { markdownFilename } from '../../text/markdownFilename.ts'
import {
  assertKept,
  filesToSave,
  toolFilesSchema,
  withNewerNames,
  withoutForeign,
} from './handedBack.ts'
import { lifeTools } from './lifeTools.ts'
import {
  BLOCKS_CODE_FORMAT_DESCRIPTION,
  CATEGORY_ALIAS_NOTE,
  CATEGORY_NOTE,
  FULL_ACCESS,
  KIND_NOTE,
  LIBRARY_ACCESS_NOTE,
  LIST_LIBRARY_NOTE,
  MARKDOWN_DOCUMENT_NOTE,
  PROMPT_FILES_NOTE,
} from './notes.ts'
import { FORMAT_STAYS } from './otherFields.ts'
import {
  PROMPT_SET_RESOLVE_NOTE,
  resolvePromptOutput,
  withMarkdownFilename,
} from './promptOutput.ts'
import {
  answerOf,
  defineTool,
  idParam,
  inLibrary,
  itemPath,
  libraryIdParam,
  refusal,
  sending,
  textResult,
} from './tool.ts'

const inputFields = PromptInputSchema.shape
const patchFields = PromptPatchSchema.shape
const codeFields = PromptFromCodeInputSchema.shape
const labels = {
  promptType: inputFields.promptType.describe(CATEGORY_ALIAS_NOTE),
  category: inputFields.category.describe(CATEGORY_NOTE),
  kind: inputFields.kind.describe(KIND_NOTE),
}
/** A new prompt can do without them. */
const mayBeMissing = {
  description: inputFields.description.default(''),
  tags: inputFields.tags.default([]),
}
const SKILL_DETAILS =
  'The Skill details (name, license, compatibility, metadata, allowed-tools) of a Skill.'

export const listPrompts = defineTool({
  name: 'list_prompts',
  description: `List all saved prompts, in every library you can see. Each has a \`format\`: "standard" for an ordinary prompt, "markdown" for a Markdown document (any other \`.md\` file), "set" for a prompt set (prompts run in order, listed in \`promptIds\`; get_prompt_set shows how to run one). Each has a \`kind\` (prompt, skill, set or document) and a \`category\` label. A Skill also has \`skill\` (its name and other front matter fields) and, with supporting files, \`skillFileCount\`; get_skill returns its SKILL.md and files. Pass \`format\` or \`kind\` to list only those.${LIST_LIBRARY_NOTE}`,
  input: {
    format: PromptFormatSchema.optional().describe(
      'Pass "markdown" for documents only, "set" for prompt sets only, "standard" for ordinary prompts only. Leave out to list them all.',
    ),
    kind: PromptItemKindSchema.optional(),
  },
  access: 'read',
  async run({ format, kind }, request) {
    const prompts = (await request('/prompts')) as Prompt[]
    const wanted = prompts.filter(
      (prompt) =>
        (!format || (prompt.format ?? 'standard') === format) && (!kind || prompt.kind === kind),
    )
    return textResult(wanted)
  },
})

export const promptTools = [
  defineTool({
    name: 'get_prompt',
    description:
      "Get a single prompt by id. Use this when you already have the id and just need that one prompt. The result carries `format`, and for a Markdown document `filename`, the name to give the file when you save its text (get_markdown fetches that). For a Skill it gives the Skill's fields; get_skill gives the SKILL.md and files.",
    input: { id: idParam },
    access: 'read',
    async run({ id }, request) {
      return textResult(withMarkdownFilename((await request(itemPath('prompt', id))) as Prompt))
    },
  }),
  defineTool({
    name: 'get_markdown',
    description:
      "Get a Markdown document's text exactly as stored, as a plain text result: no JSON and no added words, ready to write to a `.md` file named by the `filename` of get_prompt. A prompt that is not a Markdown document is refused (use resolve_prompt for an ordinary prompt, get_skill for a Skill). No file passes through the server: saving the text as a file is up to you.",
    input: { id: idParam },
    access: 'read',
    async run({ id }, request) {
      const prompt = (await request(itemPath('prompt', id))) as Prompt
      if (prompt.format === 'markdown') return textResult(prompt.staticText ?? '')
      return refusal(
        isSkillType(prompt.promptType)
          ? 'This prompt is a Skill, not a Markdown document. Use get_skill to get its SKILL.md and files.'
          : "This prompt is not a Markdown document, so there is no Markdown file to return. Use resolve_prompt to get an ordinary prompt's text.",
      )
    },
  }),
  defineTool({
    name: 'create_prompt',
    description: `Save a new prompt. With \`saveMode\` "static" pass \`staticText\` (a snapshot of the composed text). With "dynamic" pass \`blockRefs\`, an ordered list of { blockId, includeName, includeType }: the content is composed again from the blocks' current content on every resolve, but the two include flags are this prompt's own choice. Save a Skill with save_skill. ${MARKDOWN_DOCUMENT_NOTE} To save a document, set \`format\` to "markdown"; leave \`format\` out for an ordinary prompt. The format is set here and can't be changed; a document has no character limit and can't be dynamic. The prompt goes into the personal library unless \`libraryId\` names another; a prompt in a team library can only use blocks of that library. ${LIBRARY_ACCESS_NOTE} ${FULL_ACCESS}`,
    input: {
      ...inputFields,
      ...mayBeMissing,
      ...labels,
      blockRefs: z
        .array(
          BlockReferenceSchema.extend({
            includeName: z.boolean().default(false),
            includeType: z.boolean().default(false),
          }),
        )
        .optional(),
      format: inputFields.format.describe(
        'Set to "markdown" to save a Markdown document (release notes or a guide, for example). Leave out for an ordinary prompt. Set at creation; it can\'t be changed later.',
      ),
      skill: inputFields.skill.describe(
        `${SKILL_DETAILS} Prefer save_skill. Leave out for any other prompt; not allowed on a Markdown document.`,
      ),
      files: toolFilesSchema
        .optional()
        .describe(`${PROMPT_FILES_NOTE} Only for a Skill. Prefer save_skill.`),
      libraryId: libraryIdParam,
    },
    access: 'write',
    async run({ libraryId, ...given }, request) {
      if (given.saveMode === 'static' && given.blockRefs?.length) {
        return refusal('To save a prompt of blocks, send saveMode "dynamic".')
      }
      if (given.saveMode === 'dynamic' && given.staticText) {
        return refusal('To save a text, send saveMode "static".')
      }
      const files = await filesToSave(given.files, request)
      const prompt = withoutForeign({ ...given, files }, given.format ?? 'standard')
      return answerOf(request(inLibrary('/prompts', libraryId), sending('POST', prompt)))
    },
  }),
  defineTool({
    name: 'update_prompt',
    description: `Change a prompt: its name, description, tags, category, saved text or block composition, folder, rating or favorite, with the same full patch as update_block. To put a text in place of the blocks, or blocks in place of the text, send \`saveMode\` too. A Markdown document can change its name, category, tags, folder, description and \`staticText\` (stored exactly as given). \`format\` can't be changed (a request that carries another one is refused), and a document can't be made dynamic. ${FULL_ACCESS}`,
    input: {
      id: idParam,
      ...patchFields,
      ...labels,
      kind: PromptItemKindSchema.optional().describe(KIND_NOTE),
      skill: patchFields.skill.describe(
        `${SKILL_DETAILS} null removes them. Not allowed on a Markdown document.`,
      ),
      files: toolFilesSchema
        .optional()
        .describe(
          `${PROMPT_FILES_NOTE} Leave out to keep the saved files; [] removes them all. To replace the text of a Skill written as text, use update_skill.`,
        ),
    },
    access: 'write',
    async run({ id, kind, files, ...given }, request) {
      const stored = (await request(itemPath('prompt', id))) as Prompt
      const sent: PromptPatch = {
        ...withNewerNames(given),
        files: await filesToSave(files, request),
      }
      const patch = withoutForeign(sent, stored.format ?? 'standard')
      if (kind === 'prompt' || kind === 'skill') patch.kind = kind
      else if (kind && kind !== stored.kind) return refusal(FORMAT_STAYS)
      // get_prompt gives the steps of a set in both ways.
      if (patch.promptSteps) delete patch.promptIds
      assertKept(patch, stored)
      return answerOf(request(itemPath('prompt', id), sending('PATCH', patch)))
    },
  }),
  defineTool({
    name: 'create_prompt_from_code',
    description: `Save a new prompt from blocks code instead of \`blockRefs\`, so that one call can define new blocks and refer to existing ones in one composition. ${BLOCKS_CODE_FORMAT_DESCRIPTION} Prefer create_prompt when every block exists already; use this tool when blocks are created in the same save. The prompt and every block this call creates go into the personal library unless \`libraryId\` names another. ${LIBRARY_ACCESS_NOTE} ${FULL_ACCESS}`,
    input: {
      ...codeFields,
      ...mayBeMissing,
      skill: codeFields.skill.describe(
        'The Skill details of a Skill (kind skill): with `saveMode` "dynamic" this saves a Skill built from blocks. Save a Skill written as text with save_skill.',
      ),
      files: toolFilesSchema.optional().describe(`${PROMPT_FILES_NOTE} Only for a Skill.`),
      libraryId: libraryIdParam,
    },
    access: 'write',
    async run({ libraryId, ...given }, request) {
      const prompt = { ...given, files: await filesToSave(given.files, request) }
      return answerOf(request(inLibrary('/prompts/from-code', libraryId), sending('POST', prompt)))
    },
  }),
  defineTool({
    name: 'update_prompt_from_code',
    description: `Replace a prompt's whole composition from blocks code, as saving from the Code view does. This is not a partial patch: every field of the input is applied. An id in \`code\` that is this prompt's own embedded block is edited in place, not just referred to. ${BLOCKS_CODE_FORMAT_DESCRIPTION} A Markdown document has no composition and is refused (use update_prompt). ${FULL_ACCESS}`,
    input: {
      id: idParam,
      ...codeFields,
      skill: codeFields.skill.describe(
        'The Skill details of a Skill. Leave out to keep the saved details, pass null to remove them.',
      ),
      files: toolFilesSchema
        .optional()
        .describe(`${PROMPT_FILES_NOTE} Leave out to keep the saved files; [] removes them all.`),
    },
    access: 'write',
    async run({ id, ...given }, request) {
      const files = await filesToSave(given.files, request)
      const prompt = { ...withNewerNames(given), files }
      return answerOf(request(`${itemPath('prompt', id)}/from-code`, sending('PATCH', prompt)))
    },
  }),
  ...lifeTools('prompt', {
    copied: 'its core fields (`maxCharCount` included) and its expected outputs',
    note: " A dynamic prompt's `blockRefs` are copied as they are: they refer to the same blocks with the same include flags.",
    deleted: 'Delete a saved prompt by id.',
  }),
  defineTool({
    name: 'resolve_prompt',
    description: [
      'Get the fully resolved text of a prompt. A dynamic prompt is composed again from the current content of its blocks; archived blocks still contribute, and their ids come back in `archived` so that you can flag them. A static prompt gives its saved snapshot.',
      'A block that includes its name or type is written in the header form, `### ROLE ###` by default, and the number of blank lines the person chose under Settings → Blocks & prompts (one by default) goes before each block that has a header; a block without a header follows the block above it with no blank line, so that the two read as one section.',
      "A block that can't be used never stops the rest: a deleted block shows as `[Block removed: <name>]` and is listed in `removed` (`id` and `name`; the name is null when the block is gone for good); a block whose library can't be reached or is hidden from AI apps shows as `[Block unavailable]` and is listed in `unavailable` (`id` and `libraryId`, which is null when that library isn't on this computer). `unresolved` is about variables only.",
      'Some variables ask for their value each time the prompt is used (runtime variables). When the prompt uses any and your call does not answer all of them, there is no `text`: the result is `needsInput` (each `name`, `hasDefault` and `default`; a variable picked from a list also `choices` and `choicesOnly`, true when only those values are allowed; when any value has a label, `choiceLabels`, one per value in the same order, empty for none) and a `message`.',
      'Ask the person for the values, or confirm the defaults with them, and call again with the same `id` and `values` (variable name to text). Never use a default silently: pass it back in `values`, or send `useDefaults: true` to accept every default you do not override. Values are inserted exactly as given. Send the value, never its label: labels only help you and the person tell the values apart. A value for a `choicesOnly` variable that is not one of its `choices` is refused with an error that names the allowed values.',
      'For a Skill the text is the finished SKILL.md, and `skill.problems` lists whatever would stop it being downloaded; save a Skill with save_skill.',
      'To run one prompt for several inputs (one per item of a list, say), call this once per item with different `values`.',
      "When the text is longer than the prompt's character limit, `charLimit` (`limit`, `characters`, `over`) and a `warning` are added; the text is still given in full.",
      'A Markdown document is never processed: the result is `text` exactly as stored, `format` and `filename` (the name to give the file). Nothing is filled in or removed, and it never asks for values (`values` and `useDefaults` have no effect on it).',
    ].join(' '),
    input: {
      id: idParam,
      values: recordOf(z.string())
        .optional()
        .describe("Answers for the prompt's runtime variables: variable name → text."),
      useDefaults: z
        .boolean()
        .optional()
        .describe('Accept the default of every runtime variable not answered in `values`.'),
    },
    access: 'read',
    async run({ id, ...answers }, request) {
      const path = itemPath('prompt', id)
      const { name } = (await request(path)) as Prompt
      const isAnswered = Object.values(answers).some((answer) => answer !== undefined)
      const resolved = (await request(
        `${path}/resolve`,
        isAnswered ? sending('POST', answers) : undefined,
      )) as ResolvedPrompt
      const { steps: _steps, ...rest } = resolved
      if (resolved.format === 'markdown') {
        const { text, format } = resolved
        return textResult({ text, format, filename: markdownFilename(name) })
      }
      const note = resolved.format === 'set' && { note: PROMPT_SET_RESOLVE_NOTE }
      return textResult({ ...resolvePromptOutput(rest), ...note })
    },
  }),
]
