import { CopyInputSchema } from '../../schemas/blocks.ts'
import { FULL_ACCESS } from './notes.ts'
import { answerOf, defineTool, idParam, itemPath, sending, textResult } from './tool.ts'

interface LifeTexts {
  copied: string
  /** More on what a copy has. */
  note?: string
  deleted: string
}

/** Copying, deleting, archiving and restoring: blocks and prompts can do it alike. */
export function lifeTools(kind: 'block' | 'prompt', { copied, note = '', deleted }: LifeTexts) {
  const title = kind === 'block' ? 'Block' : 'Prompt'
  return [
    defineTool({
      name: `copy_${kind}`,
      description: `Make a full copy of a ${kind} in \`folderId\`: ${copied}, whose attachments are duplicated, so they are independent of the source's.${note} Notes are not copied: a note is a log about the source item's own history, not content the item carries. \`name\` defaults to the source's name followed by " (copy)"; a given name is used exactly. Rating and favorite always start afresh on the copy. ${FULL_ACCESS}`,
      input: { id: idParam, ...CopyInputSchema.shape },
      access: 'write',
      card: ({ name }, { item, place }) => ({
        action: `Copy ${item}${place}`,
        isNew: true,
        ...(name && {
          instead: { name: { label: 'Name of the copy', before: null, after: name } },
        }),
      }),
      run: ({ id, ...copy }, request) =>
        answerOf(request(`${itemPath(kind, id)}/copy`, sending('POST', copy))),
    }),
    defineTool({
      name: `delete_${kind}`,
      description: `${deleted} ${FULL_ACCESS}`,
      input: { id: idParam },
      access: 'write',
      async run({ id }, request) {
        await request(itemPath(kind, id)) // refuses where there is none
        await request(itemPath(kind, id), sending('DELETE'))
        return textResult(`${title} ${id} deleted.`)
      },
    }),
    defineTool({
      name: `archive_${kind}`,
      description: `Archive a ${kind} — hides it from the default ${kind} list without deleting it or its version/note/expected-output history; still restorable. Prefer this over delete_${kind} when the ${kind} might be needed again. ${FULL_ACCESS}`,
      input: { id: idParam },
      access: 'write',
      run: ({ id }, request) => answerOf(request(`${itemPath(kind, id)}/archive`, sending('POST'))),
    }),
    defineTool({
      name: `restore_${kind}`,
      description: `Restore a previously archived ${kind} so it appears in the default ${kind} list again. ${FULL_ACCESS}`,
      input: { id: idParam },
      access: 'write',
      run: ({ id }, request) => answerOf(request(`${itemPath(kind, id)}/restore`, sending('POST'))),
    }),
  ]
}
