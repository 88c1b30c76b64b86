/** For tests of screens, `vi.mock('../../theme/pressable')`: the animations of the real one need a real page. */
export { Pressable as PressableFeedback } from 'react-native';
