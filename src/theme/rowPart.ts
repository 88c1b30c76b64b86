import type { ViewStyle } from 'react-native';

/**
 * The style of the parts of a row that wraps. They are equally wide where their words allow it; a longer one takes
 * more, and what doesn't fit then goes below. So large text stays large.
 */
export const rowPart: ViewStyle = { flexGrow: 1, flexBasis: 0, minWidth: 'auto', maxWidth: '100%' };
