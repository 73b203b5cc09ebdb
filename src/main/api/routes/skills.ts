import { createHash } from 'node:crypto'
import type { Response } from 'express'
import { ResolveValuesSchema } from '../../../shared/schemas/routes.ts'
import { SkillSaveInputSchema, SkillUpdateInputSchema } from '../../../shared/schemas/skills.ts'
import { getSkill, getSkillZip, saveSkill, updateSkill } from '../../library/skills.ts'
import { notFound, requireLibraryOf, targetLibrary } from '../requestHelpers.ts'
import { ANSWERED, type Call, route } from '../route.ts'

const NOT_FOUND = 'Skill not found'
const libraryOfSkill = (id: string) => requireLibraryOf('prompt', id, NOT_FOUND)

export const skillRoutes = [
  route('POST', '/skills', { body: SkillSaveInputSchema, status: 201 }, (call) =>
    saveSkill(call.body, targetLibrary(call)),
  ),
  route(
    'PUT',
    '/skills/:id',
    { body: SkillUpdateInputSchema },
    ({ id, body }) => updateSkill(id, body, libraryOfSkill(id)) ?? notFound(NOT_FOUND),
  ),
  route(
    'GET',
    '/skills/:id',
    {},
    ({ id }) => getSkill(id, libraryOfSkill(id)) ?? notFound(NOT_FOUND),
  ),
  route('GET', '/skills/:id/zip', {}, (call) => sendZip(call, [])),
  route('POST', '/skills/:id/zip', { body: ResolveValuesSchema }, (call) =>
    sendZip(call, call.body.values),
  ),
]

type Values = Parameters<typeof getSkillZip>[2]

function sendZip({ id, response }: Pick<Call<unknown>, 'id' | 'response'>, values: Values) {
  const zip = getSkillZip(id, libraryOfSkill(id), values) ?? notFound(NOT_FOUND)
  return sendBytes(response, zip.bytes, {
    'Content-Type': 'application/zip',
    'Content-Disposition': `attachment; filename="${zip.fileName}"`,
    'X-Content-SHA256': createHash('sha256').update(zip.bytes).digest('hex'),
  })
}

function sendBytes(response: Response, bytes: Uint8Array, headers: Record<string, string>) {
  response.writeHead(200, { ...headers, 'Content-Length': bytes.length }).end(bytes)
  return ANSWERED
}
