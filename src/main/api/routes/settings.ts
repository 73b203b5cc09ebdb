import { AppSettingsPatchSchema } from '../../../shared/schemas/settings.ts'
import { getSettings, updateSettings } from '../../storage/settings.ts'
import { route } from '../route.ts'

export const settingsRoutes = [
  route('GET', '/settings', {}, () => getSettings()),
  route('PATCH', '/settings', { body: AppSettingsPatchSchema }, ({ body }) => updateSettings(body)),
]
