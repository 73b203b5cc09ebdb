import { SearchQuerySchema } from '../../../shared/schemas/search.ts'
import { answerRead } from '../answerRead.ts'
import { HttpError } from '../errors.ts'
import { listScope } from '../requestHelpers.ts'
import { firstProblem, route } from '../route.ts'

export const searchRoutes = [
  route('GET', '/search', {}, (call) => {
    const scope = listScope(call)
    const { libraryId: _, ...query } = call.query
    const parsed = SearchQuerySchema.safeParse(query)
    if (parsed.error) throw new HttpError(400, firstProblem(parsed.error, '(query)'))
    const { folderId } = parsed.data
    const search = { ...parsed.data, folderId: folderId === 'null' ? null : folderId }
    return answerRead(call.response, 'search', search, scope)
  }),
]
