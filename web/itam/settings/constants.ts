// The software that the IT staff usually look out for; lines with # are notes and are not saved.
export const RECOMMENDED_WATCHLIST = `# Trả phí, hay bị dùng không bản quyền
WinRAR
Internet Download Manager
Adobe Photoshop
Adobe Illustrator
Adobe Acrobat Pro
CorelDRAW
AutoCAD
SketchUp
Revit
3ds Max
SolidWorks
MATLAB
SPSS
Minitab
ArcGIS
MapInfo
VMware Workstation
Camtasia
Snagit
Foxit PhantomPDF
Nitro Pro
# Điều khiển từ xa: bản MIỄN PHÍ chỉ cho cá nhân, hãy xem từng máy
TeamViewer
AnyDesk
UltraViewer
# Chia sẻ tệp, công cụ bẻ khóa
uTorrent
BitTorrent
KMSpico
KMSAuto
Keygen
Cheat Engine`
