import { Emitter, type Unsubscribe } from './emitter';

export interface NetworkState {
  connected: boolean | null;
  type: 'wifi' | 'ethernet' | 'cellular' | 'none' | 'unknown';
  /** Metered: mobile data, or the user asked the browser to save data. */
  expensive: boolean;
}

/** Chrome's Network Information API; only Android fills in the type. */
interface Connection extends EventTarget {
  type?: string;
  saveData?: boolean;
}

const connection = (navigator as { connection?: Connection }).connection;
const listeners = new Emitter<[NetworkState]>();
const report = () => listeners.emit(read());
addEventListener('online', report);
addEventListener('offline', report);
connection?.addEventListener('change', report);

export async function getNetwork(): Promise<NetworkState> {
  return read();
}

/** A first report follows at once; reports may repeat. */
export function onNetwork(listener: (state: NetworkState) => void): Unsubscribe {
  const unsubscribe = listeners.on(listener);
  let subscribed = true;
  queueMicrotask(() => subscribed && listener(read()));
  return () => {
    subscribed = false;
    unsubscribe();
  };
}

function read(): NetworkState {
  const type = navigator.onLine ? connectionType() : 'none';
  return {
    connected: navigator.onLine,
    type,
    expensive: type === 'cellular' || (navigator.onLine && connection?.saveData === true),
  };
}

function connectionType(): NetworkState['type'] {
  switch (connection?.type) {
    case 'wifi':
    case 'ethernet':
    case 'cellular':
      return connection.type;
    case undefined:
      return /Android|iPhone|iPad/.test(navigator.userAgent) ? 'unknown' : 'ethernet';
    default:
      return 'unknown';
  }
}
