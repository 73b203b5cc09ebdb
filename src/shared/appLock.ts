export const APP_LOCK_MIN_PASSWORD_LENGTH = 4
export const SHORT_PASSWORD = `Password must be at least ${APP_LOCK_MIN_PASSWORD_LENGTH} characters.`
