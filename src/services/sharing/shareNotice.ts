/** How the sharing goes, as the trip's notification tells it. */
export type ShareNotice = 'gps' | 'car' | 'uncertain' | 'waiting' | 'failed';
