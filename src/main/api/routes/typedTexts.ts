/** What the window's forms hold until it is saved; for the window alone. */
import { z } from 'zod'
import { keepTypedTexts, readTypedTexts } from '../../library/typedTexts.ts'
import { route } from '../route.ts'

export const typedTextRoutes = [
  route('GET', '/typed-texts', {}, () => readTypedTexts()),
  route('PUT', '/typed-texts', { body: z.array(z.unknown()), status: 204 }, ({ body }) =>
    keepTypedTexts(body),
  ),
]
