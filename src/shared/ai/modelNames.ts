/**
 * The name of a local model. It becomes part of file names in the models folder,
 * so nothing in it may lead out of that folder.
 */
import { z } from 'zod'

export const ModelNameSchema = z
  .string()
  .max(100)
  .regex(/^[a-z0-9][a-z0-9._-]*$/i)
  .refine((name) => !name.includes('..'))
