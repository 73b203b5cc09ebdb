import { AppConfigPatchSchema } from '../../../shared/schemas/settings.ts'
import { getConfig, updateConfig } from '../../storage/config.ts'
import { route } from '../route.ts'

export const configRoutes = [
  route('GET', '/config', {}, () => getConfig()),
  route('PATCH', '/config', { body: AppConfigPatchSchema }, ({ body }) => updateConfig(body)),
]
