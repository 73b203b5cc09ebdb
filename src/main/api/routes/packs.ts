import { isBlockPackId } from '../../../shared/packs.ts'
import { PackFileBodySchema } from '../../../shared/schemas/bundles.ts'
import { addPack, addPackFromFile, listPacks } from '../../packs/packs.ts'
import { notFound } from '../requestHelpers.ts'
import { route } from '../route.ts'

export const packRoutes = [
  route('GET', '/packs', {}, listPacks),
  route('POST', '/packs/add-file', { body: PackFileBodySchema }, ({ body }) =>
    addPackFromFile(body.bundle),
  ),
  route('POST', '/packs/:pack/add', {}, ({ params: { pack } }) =>
    isBlockPackId(pack) ? addPack(pack) : notFound('Block pack not found'),
  ),
]
