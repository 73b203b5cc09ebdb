import type { Block, Prompt } from '../../../shared/items.ts'
import { CopyAlongSchema, type CopyInput } from '../../../shared/schemas/blocks.ts'
import { itemToEvaluate } from '../../library/evaluation.ts'
import { getNamesakes } from '../../library/namesakes.ts'
import { answerRead } from '../answerRead.ts'
import { libraryOf, NOT_FOUND, notFound, requireLibraryOf } from '../requestHelpers.ts'
import { type Route, route } from '../route.ts'

type Operations<Item> = {
  copy: (id: string, input: CopyInput, libraryId: string) => Item | null
  setArchived: (id: string, archived: boolean, libraryId: string) => Item | null
  remove: (id: string, libraryId: string) => void
}

type Kind = ['block', Operations<Block>] | ['prompt', Operations<Prompt>]

/** What the API does alike with a block and with a prompt. */
export function itemRoutes(...[type, operations]: Kind): Route[] {
  const path = `/${type}s/:id` as const
  const missing = NOT_FOUND[type]

  function setArchived(id: string, archived: boolean) {
    const libraryId = requireLibraryOf(type, id, missing)
    return operations.setArchived(id, archived, libraryId) ?? notFound(missing)
  }

  return [
    route('DELETE', path, { status: 204 }, ({ id }) => {
      const libraryId = libraryOf(type, id)
      if (libraryId !== null) operations.remove(id, libraryId)
    }),
    route('POST', `${path}/copy`, { body: CopyAlongSchema, status: 201 }, ({ id, body }) => {
      const libraryId = requireLibraryOf(type, id, missing)
      return operations.copy(id, body, libraryId) ?? notFound(missing)
    }),
    route('POST', `${path}/archive`, {}, ({ id }) => setArchived(id, true)),
    route('POST', `${path}/restore`, {}, ({ id }) => setArchived(id, false)),
    route('GET', `${path}/versions`, {}, ({ id, response }) => {
      const libraryId = libraryOf(type, id)
      return libraryId === null ? [] : answerRead(response, `${type}Versions`, id, libraryId)
    }),
    route('GET', `${path}/namesakes`, {}, ({ id }) =>
      libraryOf(type, id) === null ? [] : getNamesakes(type, id),
    ),
    route('GET', `${path}/evaluation`, {}, ({ id }) => itemToEvaluate(type, id)),
  ]
}
