export function ignoreTapAtEnd(): void {}

export function useSeenTouches(): void {}
