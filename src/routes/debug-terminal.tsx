import { developersOnly } from '../components/developer/developersOnly';
import { DebugTerminalScreen } from '../components/developer/terminal/DebugTerminalScreen';

export default developersOnly(DebugTerminalScreen);
