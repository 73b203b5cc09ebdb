import { SearchQuerySchema } from '../../../shared/schemas/search.ts'
import { searchLibrary } from '../../library/search.ts'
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
    return searchLibrary({ ...parsed.data, folderId: folderId === 'null' ? null : folderId }, scope)
  }),
]
