import { Component, type ComponentType, type ErrorInfo, type ReactNode } from 'react';
import { showProblem } from './problem';

export type Level = 'error' | 'warning' | 'info';
export type Tags = Record<string, string>;

export interface ReportOptions {
  /** The report service's address; without one nothing is sent. */
  dsn: string | null;
  enabled: boolean;
  environment: string;
  scrubEvent(event: object): object;
  scrubBreadcrumb(crumb: object): object;
  scrubLog(log: object): object;
}

export interface MessageContext {
  level?: Level;
  tags?: Tags;
  extra?: object;
  fingerprint?: string[];
}

type Service = typeof import('./reportClient');
type Call = (service: Service) => void;

/** Calls made while the service loads; null while nothing is to be sent. */
let waiting: Call[] | null = null;
let service: Service | null = null;

function send(call: Call): void {
  if (service) call(service);
  else waiting?.push(call);
}

/** These parts of the library send the page's address, which can hold positions. */
const TELLTALES = ['HttpContext', 'Breadcrumbs'];

async function load({ dsn, environment, ...scrub }: ReportOptions): Promise<void> {
  const loaded = await import('./reportClient');
  loaded.init({
    dsn: dsn!,
    environment,
    dataCollection: { userInfo: false },
    enhanceFetchErrorMessages: 'report-only',
    integrations: defaults => [
      ...defaults.filter(({ name }) => !TELLTALES.includes(name)),
      loaded.consoleLoggingIntegration({ levels: ['log', 'info', 'warn', 'error'] }),
    ],
    beforeSend: event => scrub.scrubEvent(event) as typeof event,
    beforeBreadcrumb: crumb => scrub.scrubBreadcrumb(crumb) as typeof crumb,
    beforeSendLog: log => scrub.scrubLog(log) as typeof log,
  });
  service = loaded;
  for (const call of waiting ?? []) call(loaded);
  waiting = null;
}

export const reports = {
  start(options: ReportOptions): void {
    if (!options.dsn || !options.enabled) return;
    waiting = [];
    load(options).catch(error => {
      waiting = null;
      console.warn('no crash reports', error);
    });
  },
  exception(error: unknown, context: { tags?: Tags; extra?: object } = {}): void {
    const { tags, extra } = context;
    send(({ captureException }) => captureException(error, { tags, extra: { ...extra } }));
  },
  message(text: string, context: Level | MessageContext): void {
    const { extra, ...rest } = typeof context === 'string' ? { level: context } : context;
    send(({ captureMessage }) => captureMessage(text, { ...rest, extra: { ...extra } }));
  },
  breadcrumb(crumb: { category: string; message: string; level?: Level }): void {
    send(({ addBreadcrumb }) => addBreadcrumb(crumb));
  },
  log: {
    info(text: string, attributes?: object): void {
      send(({ logger }) => logger.info(text, { ...attributes }));
    },
    warn(text: string, attributes?: object): void {
      send(({ logger }) => logger.warn(text, { ...attributes }));
    },
  },
  setTags(tags: Tags): void {
    send(({ setTags }) => setTags(tags));
  },
  count(name: string, value: number, attributes?: object): void {
    send(({ metrics }) => metrics.count(name, value, { attributes: { ...attributes } }));
  },
  gauge(name: string, value: number, attributes?: object): void {
    send(({ metrics }) => metrics.gauge(name, value, { attributes: { ...attributes } }));
  },
  distribution(name: string, value: number, attributes?: object): void {
    send(({ metrics }) => metrics.distribution(name, value, { attributes: { ...attributes } }));
  },
  /** Reports what breaks the screens, and says so in place of a white page. */
  wrapRoot<Props extends object>(Root: ComponentType<Props>): ComponentType<Props> {
    return props => (
      <Guard>
        <Root {...props} />
      </Guard>
    );
  },
  /** No browser tells of a hang. */
  pauseHangTracking(): void {},
  resumeHangTracking(): void {},
};

class Guard extends Component<{ children: ReactNode }, { broken: boolean }> {
  override state = { broken: false };

  static getDerivedStateFromError() {
    return { broken: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    reports.exception(error, { extra: { componentStack } });
    showProblem('crashed');
  }

  override render(): ReactNode {
    return this.state.broken ? null : this.props.children;
  }
}
