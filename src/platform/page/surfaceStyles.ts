/** The page's own colours, where it names them, and else those of the application's first look. */
export const surfaceStyles = `
:host {
  color-scheme: light dark;
  --surface-ground: var(--ground, light-dark(#f1eee3, #111510));
  --surface-raised: var(--panel-raised, light-dark(#fffdf8, #20261e));
  --surface-field: var(--field, light-dark(#fffefb, #0e120d));
  --surface-text: var(--ink, light-dark(#1d231b, #f1efe6));
  --surface-quiet: var(--ink-muted, light-dark(#5f6457, #9a9e8f));
  --surface-line: var(--line, light-dark(#ddd8c8, #343b31));
  --surface-hover: var(--hover, light-dark(#ebe7d9, #2a3128));
  --surface-accent: var(--accent-fill, light-dark(#29402f, #d9b15f));
  --surface-on-accent: var(--on-accent, light-dark(#fbf8ee, #17180f));
  --surface-chosen: var(--chosen, light-dark(#e6dfc8, #3a3a24));
  --surface-problem: var(--danger-ink, light-dark(#a02f24, #eb9488));
  --surface-warning: var(--warning, light-dark(#85590a, #e0b04f));
  --surface-veil: var(--veil, light-dark(rgb(43 41 30 / 34%), rgb(4 6 4 / 62%)));
  --surface-shadow: var(--shadow-high, 0 24px 64px rgb(0 0 0 / 30%));
  --surface-shadow-low: var(--shadow-low, 0 8px 24px rgb(0 0 0 / 20%));
  --surface-radius-s: var(--radius-s, 6px);
  --surface-radius: var(--radius-m, 10px);
  --surface-radius-l: var(--radius-l, 16px);
  --surface-control: var(--control, 2.25rem);
  all: initial;
  color: var(--surface-text);
  font: 14px / 1.45 'Avenir Next', 'Segoe UI', 'Nunito Sans Variable', system-ui, sans-serif;
}
* { box-sizing: border-box; }
button, input, select { font: inherit; color: inherit; margin: 0; }
button { cursor: default; user-select: none; }
svg { display: block; flex: none; }
[hidden] { display: none !important; }
::-webkit-scrollbar { width: 12px; height: 12px; }
::-webkit-scrollbar-thumb {
  min-height: 40px; border: 3px solid transparent; border-radius: 6px;
  background: color-mix(in srgb, var(--surface-quiet) 45%, transparent) padding-box;
}

.menu-bar {
  position: fixed; inset: 0 0 auto; z-index: 2147483647;
  height: 30px; padding: 0 6px;
  display: flex; align-items: stretch;
  background: var(--surface-ground); border-bottom: 1px solid var(--surface-line);
  font-size: 13px;
}
.menu-bar > div { position: relative; }
.menu-title {
  height: 100%; padding: 0 10px; border: 0; border-radius: var(--surface-radius-s); background: none;
}
.menu-title:hover, .menu-title[aria-expanded='true'] { background: var(--surface-hover); }
.menu-title:focus-visible { outline: 2px solid var(--surface-accent); outline-offset: -3px; }
.menu {
  position: absolute; top: 100%; left: 0; min-width: 230px; padding: 5px;
  background: var(--surface-raised); border: 1px solid var(--surface-line); border-radius: var(--surface-radius);
  box-shadow: var(--surface-shadow-low);
}
.menu button {
  width: 100%; padding: 5px 10px; border: 0; border-radius: var(--surface-radius-s); background: none;
  display: flex; justify-content: space-between; gap: 28px; text-align: left; white-space: nowrap;
}
.menu button:focus { outline: none; background: var(--surface-chosen); }
.menu kbd { font: inherit; color: var(--surface-quiet); }
.menu hr { margin: 5px 8px; border: 0; border-top: 1px solid var(--surface-line); }

dialog {
  padding: 0; border: 1px solid var(--surface-line); border-radius: var(--surface-radius-l);
  background: var(--surface-raised); color: var(--surface-text);
  box-shadow: var(--surface-shadow);
  overflow: hidden;
}
dialog::backdrop { background: var(--surface-veil); }
dialog:focus { outline: none; }
:host(.alone) dialog {
  width: 100vw; height: 100vh; max-width: none; max-height: none; border: 0; border-radius: 0;
}
:host(.alone) .message form { height: 100%; align-content: space-between; }
.actions { display: flex; justify-content: flex-end; gap: 10px; }
.actions button, .plain-button {
  min-height: var(--surface-control); min-width: 88px; padding: 4px 16px;
  border: 1px solid var(--surface-line); border-radius: var(--surface-radius); background: var(--surface-raised);
}
.plain-button { min-width: 0; padding: 6px 12px; display: inline-flex; align-items: center; gap: 7px; }
.actions button:hover, .plain-button:hover { background: var(--surface-hover); }
.actions .primary {
  border-color: var(--surface-accent); background: var(--surface-accent); color: var(--surface-on-accent); font-weight: 600;
}
.actions .primary:hover { background: color-mix(in srgb, var(--surface-accent) 88%, var(--surface-text)); }
button:disabled { opacity: 0.45; }
button:focus-visible, input:focus-visible, select:focus-visible {
  outline: 2px solid var(--surface-accent); outline-offset: 2px;
}

.message { width: min(460px, calc(100vw - 48px)); }
.message form { padding: 26px 26px 22px; display: grid; grid-template-columns: auto 1fr; gap: 0 16px; }
.message h1 { margin: 0; font-size: 20px; line-height: 1.35; font-weight: 600; }
.message p { margin: 8px 0 0; color: var(--surface-quiet); white-space: pre-line; overflow-wrap: anywhere; }
.message .text { min-width: 0; user-select: text; }
.message .actions { grid-column: 1 / -1; margin-top: 24px; }
.sign { margin-top: 1px; }
.sign.info { color: var(--surface-accent); }
.sign.warning { color: var(--surface-warning); }
.sign.error { color: var(--surface-problem); }

.files { width: min(880px, calc(100vw - 48px)); height: min(620px, calc(100vh - 64px)); }
.files form { height: 100%; display: grid; grid-template-rows: auto auto 1fr auto; }
.files header { padding: 18px 20px 12px; }
.files h1 { margin: 0; font-size: 20px; font-weight: 600; }
.name-row { display: flex; align-items: center; gap: 12px; margin-top: 14px; }
.name-row input { flex: 1; }
input, select {
  height: var(--surface-control); padding: 0 12px; border: 1px solid var(--surface-line); border-radius: var(--surface-radius);
  background: var(--surface-field);
}
.path { padding: 0 20px 12px; display: flex; align-items: center; gap: 10px; }
.path ol { flex: 1; min-width: 0; margin: 0; padding: 0; display: flex; overflow: hidden; list-style: none; }
.path li { display: flex; align-items: center; min-width: 0; color: var(--surface-quiet); }
.path li:last-child { flex: none; max-width: 60%; }
.path li + li::before { content: '›'; color: var(--surface-quiet); opacity: 0.7; }
.path li button {
  padding: 4px 7px; border: 0; border-radius: var(--surface-radius-s); background: none; color: var(--surface-quiet);
  overflow: hidden; text-overflow: ellipsis; white-space: nowrap;
}
.path li button:hover { background: var(--surface-hover); color: var(--surface-text); }
.path li:last-child button { color: var(--surface-text); font-weight: 600; }
.browse {
  min-height: 0; display: grid; grid-template-columns: 176px 1fr;
  border-block: 1px solid var(--surface-line);
}
.places { margin: 0; padding: 10px; background: var(--surface-ground); border-right: 1px solid var(--surface-line); overflow: auto; list-style: none; }
.places button {
  width: 100%; padding: 7px 10px; border: 0; border-radius: var(--surface-radius-s); background: none;
  display: flex; align-items: center; gap: 9px; text-align: left; overflow-wrap: anywhere;
}
.places button:hover { background: var(--surface-hover); }
.places button[aria-current='true'] { background: var(--surface-chosen); }
.places svg, .entry svg { color: var(--surface-quiet); }
.entries { position: relative; overflow: auto; outline: none; padding: 8px; }
.entry {
  display: grid; grid-template-columns: 20px 1fr 84px 116px; gap: 10px; align-items: center;
  height: 34px; padding: 0 10px; border-radius: var(--surface-radius-s); white-space: nowrap;
  content-visibility: auto; contain-intrinsic-height: 34px; user-select: none;
}
.entry:hover { background: var(--surface-hover); }
.entry[aria-selected='true'] { background: var(--surface-chosen); }
.entries:focus-visible .entry.current { outline: 2px solid var(--surface-accent); outline-offset: -2px; }
.entry span { overflow: hidden; text-overflow: ellipsis; }
.entry .fact { color: var(--surface-quiet); font-size: 12.5px; text-align: right; }
.entry.folder svg { color: var(--surface-accent); }
.entries p { margin: 0; padding: 48px 20px; text-align: center; color: var(--surface-quiet); }
.files footer { padding: 14px 20px; display: flex; align-items: center; gap: 14px; }
.files footer label { display: inline-flex; align-items: center; gap: 7px; color: var(--surface-quiet); white-space: nowrap; }
.files footer input[type='checkbox'] { width: 16px; height: 16px; margin: 0; accent-color: var(--surface-accent); }
.note { flex: 1; min-width: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; color: var(--surface-quiet); }
.note.problem { color: var(--surface-problem); white-space: normal; }
@media (max-width: 700px) {
  .browse { grid-template-columns: 1fr; }
  .places { display: none; }
}
`
