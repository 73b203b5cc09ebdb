import { McpClientIdSchema } from '../../../shared/schemas/connectedApps.ts'
import { apiPort } from '../../apiPort.ts'
import { addClient, getClientsOverview } from '../../connectedApps/connectedApps.ts'
import { readExternalAccess } from '../../storage/settings.ts'
import { HttpError } from '../errors.ts'
import { notFound } from '../requestHelpers.ts'
import { route } from '../route.ts'

export const connectedAppRoutes = [
  route('GET', '/mcp/clients', {}, () => getClientsOverview(apiPort())),
  route('POST', '/mcp/clients/:client/add', {}, ({ params }) => {
    const client = McpClientIdSchema.safeParse(params.client).data ?? notFound('Unknown AI agent')
    if (readExternalAccess() === 'off') {
      throw new HttpError(
        409,
        'Connected apps are Off. Choose Full access or Read-only above, then add.',
      )
    }
    return addClient(client, apiPort())
  }),
]
