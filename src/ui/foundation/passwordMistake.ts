import { APP_LOCK_MIN_PASSWORD_LENGTH, SHORT_PASSWORD } from '../../shared/appLock.ts'

/** What is wrong with a new password, typed twice; empty when nothing is. */
export function passwordMistake(password: string, again: string): string {
  if (password !== again) return 'Passwords do not match.'
  return password.length < APP_LOCK_MIN_PASSWORD_LENGTH ? SHORT_PASSWORD : ''
}
