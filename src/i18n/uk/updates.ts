/*
 * Words in Ukrainian the update screen and the prompts on the map. The texts cover several ways to
 * update: restarting into a version already downloaded, installing a package on Android, going
 * through AltStore, and moving from TestFlight to the App Store. Each way has its own button and
 * note, so a note must be shown with the button it explains. The English texts come in as a type
 * only, to check this object at compile time.
 */
import type { updatesEn } from '../en/updates';
import type { Translation } from '../placeholders';

/**
 * Notes quote button labels word for word: `appUpdateInstallNote` repeats `appUpdateInstall`, and
 * `appUpdateAltStoreNote` repeats `appUpdateOpenAltStore`, so a renamed button needs its note
 * changed too. `appUpdateUnreached` starts in lower case and has no full stop because it fits
 * after the colon of `appUpdateFailed`. {done}, {total} and {size} stand without units, which the
 * values must bring. Typographic apostrophes, as in "зв’язку", do not end the single-quoted
 * strings.
 */
export const updatesUk = {
  // Update screen
  appUpdate: 'Оновлення застосунку',
  appUpdateUpToDate: 'Найновіша версія',
  appUpdateUnchecked: 'Не вдалося перевірити',
  appUpdateAvailable: 'Є оновлення',
  appUpdateReady: 'Готово до перезапуску',
  appUpdateChecking: 'Перевіряємо…',
  appUpdateOff: 'У цій збірці оновлення вимкнено: вона виконує код сервера розробки або власний.',
  appUpdateThisApp: 'Цей застосунок',
  appUpdateBuild: 'Збірка',
  appUpdateNew: 'Нова версія',
  appUpdateWhatsNew: 'Що нового',
  appUpdateCheckNow: 'Перевірити зараз',
  appUpdateLastCheck: 'Остання перевірка: {time}',
  appUpdateFailed: 'Не вдалося перевірити оновлення: {error}',
  appUpdateUnreached: 'немає зв’язку із сервером',
  appUpdateRestart: 'Перезапустити й оновити',
  appUpdateRestartNote: 'Новішу версію застосунку завантажено. Перезапуск триває кілька секунд.',
  appUpdateDownloadInstall: 'Завантажити й установити',
  appUpdateInstall: 'Установити',
  appUpdateDownloading: 'Завантаження {done} / {total}',
  appUpdateInstallNote:
    'Під час першого оновлення Android попросить дозволити встановлення з Vurov. Надайте дозвіл, поверніться сюди й натисніть «Установити».',
  appUpdateOpenAltStore: 'Відкрити AltStore',
  appUpdateShareIpa: 'Поділитися IPA',
  appUpdateAltStoreNote:
    'Оновлення встановлюються через AltStore. Натисніть «Відкрити AltStore», щоб додати джерело Vurov. Після цього нові збірки з’являтимуться в AltStore. Для встановлення потрібен AltServer: на комп’ютері в тій самій мережі Wi-Fi або Remote AltServer.',
  appUpdateNoAltStore:
    'AltStore не відкрився. Установіть AltStore або передайте IPA застосунку, який його встановить.',

  // Prompts on the map
  promptLater: 'Пізніше',
  promptSkip: 'Пропустити',
  promptUpdate: 'Оновити',
  promptAppTitle: 'Оновлення застосунку',
  promptAppBody: 'Доступна версія {version} (збірка {build}), розмір — {size}.',
  promptAppBodyIos: 'Доступна версія {version} (збірка {build}). Установіть її через AltStore.',
  promptJsTitle: 'Оновлення застосунку готове',
  promptJsBody: 'Щоб оновлення запрацювало, перезапустіть застосунок. Це лише кілька секунд.',
  promptRestart: 'Перезапустити',
  promptAppStoreTitle: 'Vurov вже в App Store',
  promptAppStoreBody:
    'У вас бета-версія з TestFlight. Версія з App Store замінить її та збереже мапи, збережені місця й налаштування.',
  appStoreOpen: 'Відкрити App Store',
  appStoreNote:
    'У вас бета-версія з TestFlight. Установіть версію з App Store, щоб замінити її. Мапи, збережені місця й налаштування залишаться, а майбутні оновлення надходитимуть через App Store.',
  promptMapTitle: 'Оновлення мапи: {region}',
  promptMapBody: 'Доступна новіша мапа (дані OSM від {date}). Розмір завантаження — {size}.',
  promptDownload: 'Завантажити',
} as const satisfies Translation<typeof updatesEn>;
