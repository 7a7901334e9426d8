/** Keeps the browser to what the window needs: no questions, no traffic and no services of its own. */
export function browserSwitches(options: { profileFolder: string; headless: boolean }) {
  return [
    `--user-data-dir=${options.profileFolder}`,
    // The desktop groups windows by this name.
    '--class=Tavrin',
    '--no-first-run',
    '--no-default-browser-check',
    '--no-service-autorun',
    '--no-pings',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-client-side-phishing-detection',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-component-extensions-with-background-pages',
    '--disable-quic',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    '--metrics-recording-only',
    // The profile holds no passwords, and asking for the key store could open a question.
    '--password-store=basic',
    '--use-mock-keychain',
    // A covered window still counts as visible, and a hidden one keeps its timers.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    `--disable-features=${unwantedFeatures.join(',')}`,
    // On Linux, the network has no sandbox that it could lose, and a process of its own takes 14 MB.
    ...(process.platform === 'linux' ? ['--enable-features=NetworkServiceInProcess2'] : []),
    // It is no one's on any network, so nothing that passes the layer may find it.
    `--host-resolver-rules=MAP ${new URL(pageOrigin).hostname} ~NOTFOUND`,
    ...(options.headless
      ? ['--headless', '--hide-scrollbars=false', '--screen-info={1920x1080}']
      : []),
    // Chromium refuses to run as root with its sandbox.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // Otherwise a bar over every page warns of the host rule, and of the missing sandbox.
    '--test-type',
  ]
}

export const pageOrigin = 'https://tavrin.internal'
/**
 * Of the blank page in a new window, which at first bears its host's name. After one of another
 * site, the real page would wait for a process of its own, and the window flash white.
 */
export const firstAddress = `${pageOrigin}/`

const unwantedFeatures = [
  'AutofillServerCommunication',
  'CalculateNativeWinOcclusion',
  'CertificateTransparencyComponentUpdater',
  'GlobalMediaControls',
  'InterestFeedContentSuggestions',
  'MediaRouter',
  'OptimizationHints',
  // A second page process in reserve costs more at the start than it saves later.
  'SpareRendererForSitePerProcess',
  'Translate',
]
