export { DebugTerminalScreen as default } from '../components/developer/terminal/DebugTerminalScreen';
