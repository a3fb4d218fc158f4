const app = document.querySelector('#app');
const bridge = (window as { kelvoDesktop?: { appVersion?: string } }).kelvoDesktop;
const line = document.createElement('p');
line.textContent = bridge
  ? `Connected to Kelvo desktop ${bridge.appVersion ?? ''}`
  : 'This page belongs in the Kelvo desktop window.';
app?.append(line);
