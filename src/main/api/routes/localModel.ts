/** The window's routes for the model that runs on this computer. */

import { ModelNameSchema } from '../../../shared/ai/modelNames.ts'
import {
  acceptLocalModelLicence,
  cancelLocalModelDownload,
  checkThisComputer,
  getLocalModelInfo,
  removeLocalModel,
  startLocalModelDownload,
} from '../../ai/local/localModels.ts'
import { getAiStatusWithOffers } from '../../ai/status.ts'
import { HttpError } from '../errors.ts'
import { type Call, route } from '../route.ts'

export const localModelRoutes = [
  route('GET', '/ai/local/manifest', {}, ({ query }) => getLocalModelInfo(modelName(query.name))),
  route('GET', '/ai/local/hardware', {}, ({ query }) => checkThisComputer(modelName(query.name))),
  route('POST', '/ai/local/licence/accept', {}, (call) =>
    acceptLocalModelLicence(modelName(nameIn(call))),
  ),
  route('POST', '/ai/local/download', {}, async (call) => {
    await startLocalModelDownload(modelName(nameIn(call)))
    return getAiStatusWithOffers()
  }),
  route('POST', '/ai/local/download/cancel', {}, async () => {
    await cancelLocalModelDownload()
    return getAiStatusWithOffers()
  }),
  route('DELETE', '/ai/local/model', {}, async () => {
    await removeLocalModel()
    return getAiStatusWithOffers()
  }),
]

/** These routes are called without a body too. */
function nameIn({ request }: Pick<Call<unknown>, 'request'>): unknown {
  return request.body?.name
}

/** Undefined: the default model. */
function modelName(given: unknown): string | undefined {
  if (given === undefined) return undefined
  const name = ModelNameSchema.safeParse(given)
  if (name.success) return name.data
  throw new HttpError(400, 'name: That is not a valid model name.')
}
