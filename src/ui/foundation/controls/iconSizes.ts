/** The two sizes of the stars and hearts of ratings and favourites. */
export const SIZE_CLASSES = { sm: 'size-3.5', md: 'size-4' } as const
