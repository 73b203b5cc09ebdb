/** Where this person's data folder lies, for the application and the program for AI apps. */

export const USER_DATA_DIR_ENV = 'BRINDLEWICK_USER_DATA_DIR'

const FOLDER_NAME = 'Brindlewick'
const FORMER_FOLDER_NAME = 'marrow-gate'

export interface UserDataPlace {
  platform: string
  home: string
  env: Record<string, string | undefined>
  join: (...parts: string[]) => string
}

export interface UserDataPaths {
  dir: string
  /** The folder under the application's former name; null when the person chose a folder. */
  legacyDir: string | null
}

export function resolveUserDataPaths({ platform, home, env, join }: UserDataPlace): UserDataPaths {
  const chosen = env[USER_DATA_DIR_ENV]
  if (chosen) return { dir: chosen, legacyDir: null }
  const base =
    platform === 'win32'
      ? join(home, 'AppData', 'Roaming')
      : platform === 'darwin'
        ? join(home, 'Library', 'Application Support')
        : env.XDG_CONFIG_HOME || join(home, '.config')
  return { dir: join(base, FOLDER_NAME), legacyDir: join(base, FORMER_FOLDER_NAME) }
}
