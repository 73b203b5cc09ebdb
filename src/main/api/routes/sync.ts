import { syncAll } from '../../sync/scheduler.ts'
import { route } from '../route.ts'

export const syncRoutes = [route('POST', '/sync/now', { status: 204 }, syncAll)]
