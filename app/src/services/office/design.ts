// How new documents look: one calm design, in a font that Windows and WPS have.
export const FONT = 'Microsoft YaHei'
/** Without `#`, as office files want them. */
export const COLORS = { accent: '1F4E79', text: '262626', muted: '7F7F7F', line: 'D9D9D9', tint: 'EAF1F8' }
export const CHART_COLORS = ['2E75B6', 'ED7D31', '70AD47', 'FFC000', '7F7F7F', '5B4B8A', '17A2A2', 'C0504D']
