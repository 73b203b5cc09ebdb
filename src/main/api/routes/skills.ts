import { withBegan } from '../../../shared/schemas/began.ts'
import { SkillSaveInputSchema, SkillUpdateInputSchema } from '../../../shared/schemas/skills.ts'
import { ResolveValuesSchema } from '../../../shared/schemas/variables.ts'
import type { RuntimeAnswers } from '../../../shared/text/variables.ts'
import { getSkill, getSkillZip, saveSkill, updateSkill } from '../../library/prompts/skills.ts'
import { notFound, requireLibraryOf, targetLibrary } from '../requestHelpers.ts'
import { ANSWERED, type Call, route } from '../route.ts'
import { toSave } from '../textsToSave.ts'
import { withUnfilled } from '../unfilled.ts'

const NOT_FOUND = 'Skill not found'
const libraryOfSkill = (id: string) => requireLibraryOf('prompt', id, NOT_FOUND)

export const skillRoutes = [
  route('POST', '/skills', { body: SkillSaveInputSchema, status: 201 }, async (call) =>
    withUnfilled('prompt', saveSkill(await toSave('skill', call.body), targetLibrary(call))),
  ),
  route('PUT', '/skills/:id', { body: withBegan(SkillUpdateInputSchema) }, async ({ id, body }) => {
    const libraryId = libraryOfSkill(id)
    const save = await toSave('skill', body, id, libraryId)
    return withUnfilled('prompt', updateSkill(id, save, libraryId) ?? notFound(NOT_FOUND))
  }),
  route(
    'GET',
    '/skills/:id',
    {},
    ({ id }) => getSkill(id, libraryOfSkill(id)) ?? notFound(NOT_FOUND),
  ),
  route('GET', '/skills/:id/zip', {}, (call) => sendZip(call, {})),
  route('POST', '/skills/:id/zip', { body: ResolveValuesSchema }, (call) =>
    sendZip(call, call.body),
  ),
]

function sendZip(
  { id, response }: Pick<Call<unknown>, 'id' | 'response'>,
  answers: RuntimeAnswers,
) {
  const zip = getSkillZip(id, libraryOfSkill(id), answers) ?? notFound(NOT_FOUND)
  response.writeHead(200, {
    'Content-Type': 'application/zip',
    'Content-Disposition': `attachment; filename="${zip.filename}"`,
    'Content-Length': zip.bytes.length,
    'X-Content-SHA256': zip.sha256,
  })
  response.end(zip.bytes)
  return ANSWERED
}
