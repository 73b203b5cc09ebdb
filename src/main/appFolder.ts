import { fileURLToPath } from 'node:url'

/** Where the application itself lies. */
export const APP_FOLDER = fileURLToPath(new URL('../..', import.meta.url))
